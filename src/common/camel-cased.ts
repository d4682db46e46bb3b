/** Rows of a database as records: "created_at" is `createdAt`. */

type Camel<Name extends string> = Name extends `${infer First}_${infer Rest}`
  ? `${First}${Capitalize<Camel<Rest>>}`
  : Name;

export type CamelCased<Row> = {
  [Column in keyof Row as Column extends string ? Camel<Column> : Column]: Row[Column];
};

/** Thousands of rows have the same few columns. */
const members = new Map<string, string>();

export const camelCase = (column: string): string =>
  members.getOrInsertComputed(column, () =>
    column.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase()),
  );

export const camelCased = <Row extends object>(row: Row): CamelCased<Row> =>
  Object.fromEntries(
    Object.entries(row).map(([column, value]) => [camelCase(column), value]),
  ) as CamelCased<Row>;
