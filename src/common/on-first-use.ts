/** For what takes long to make and no start needs, such as the first formatter of a process. */
export function onFirstUse<Value extends object>(make: () => Value): () => Value {
  let made: Value | null = null;
  return () => {
    made ??= make();
    return made;
  };
}
