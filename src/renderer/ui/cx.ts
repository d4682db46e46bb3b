/**
 * Joins class names, leaving out what is switched off. The kit's own looks (`ui-…`) lie in a lower
 * cascade layer than Tailwind's utilities, so a class that a screen passes always wins.
 */
export function cx(...classes: (string | false | null | undefined)[]): string {
  return classes.filter(Boolean).join(' ');
}
