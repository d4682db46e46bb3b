/** All rows of a list that the main process hands out some at a time: one large reply would hold up others. */
export async function readInParts<Row>(
  read: (offset: number) => Promise<readonly Row[]>,
): Promise<Row[]> {
  const rows: Row[] = [];
  for (;;) {
    const next = await read(rows.length);
    if (next.length === 0) return rows;
    rows.push(...next);
  }
}
