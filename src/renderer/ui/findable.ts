/** As many as are in sight at once. */
export const SHORT_LIST = 10;

/** A long list stands by name, so that one is found by eye; a short one as it is. */
export const findable = <Item>(items: readonly Item[], nameOf: (item: Item) => string) =>
  items.length > SHORT_LIST
    ? items.toSorted((one, other) => nameOf(one).localeCompare(nameOf(other)))
    : items;
