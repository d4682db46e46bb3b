import { grouped } from './figures.ts';

/** "1 day", "1,204 days". */
export function counted(count: number, noun: string): string {
  return `${grouped(count)} ${noun}${count === 1 ? '' : 's'}`;
}
