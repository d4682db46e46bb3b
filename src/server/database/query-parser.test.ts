import { expect, test } from 'vitest';
import { PostgrestParseError, parseQuery } from './query-parser.ts';

const parse = (query: string) => parseQuery(new URLSearchParams(query));
const column = (name: string, ...path: { key: string; asText: boolean }[]) => ({
  column: name,
  path,
});

test('a select list names columns, casts, JSON paths and embedded tables', () => {
  const text =
    'id, title:report->headline, genre:info->>"a,b", n::INT4[], ' +
    'owner:user_apps!inner!left!apps_fk(app_id, notes!inner(*))';
  expect(parse(`select=${encodeURIComponent(text)}`).select).toEqual([
    { kind: 'column', ref: column('id'), alias: null, cast: null },
    {
      kind: 'column',
      ref: column('report', { key: 'headline', asText: false }),
      alias: 'title',
      cast: null,
    },
    {
      kind: 'column',
      ref: column('info', { key: 'a,b', asText: true }),
      alias: 'genre',
      cast: null,
    },
    { kind: 'column', ref: column('n'), alias: null, cast: 'int4[]' },
    {
      kind: 'embed',
      relation: 'user_apps',
      alias: 'owner',
      inner: false,
      hint: 'apps_fk',
      items: [
        { kind: 'column', ref: column('app_id'), alias: null, cast: null },
        {
          kind: 'embed',
          relation: 'notes',
          alias: null,
          inner: true,
          hint: null,
          items: [{ kind: 'star' }],
        },
      ],
    },
  ]);
  for (const empty of ['', 'select=', 'select=%20,']) {
    expect(parse(empty).select).toEqual([{ kind: 'star' }]);
  }
});

test.each([
  // Single values are taken as they are, since the client doesn't quote them.
  ['a=eq. x ', { op: 'eq', value: ' x ' }],
  ['a=eq."x"', { op: 'eq', value: '"x"' }],
  ['a=not.is.null', { op: 'is', value: 'null', negate: true }],
  ['a=like.a.b%2A', { op: 'like', value: 'a.b*' }],
  ['a=in.()', { op: 'in', value: [] }],
  ['a=in.(1,2)', { op: 'in', value: ['1', '2'] }],
  [
    'a=in.("a,b", "say \\"hi\\"",15" {wide,)',
    { op: 'in', value: ['a,b', 'say "hi"', '15" {wide', ''] },
  ],
  ['a=in.("a "b", c",d)', { op: 'in', value: ['a "b', ' c"', 'd'] }],
])('the filter %s', (query, condition) => {
  const expected = { kind: 'cond', ref: column('a'), negate: false, ...condition };
  expect(parse(query).filters).toEqual([expected]);
});

test('logic groups nest, and quote values that hold commas', () => {
  const query = 'not.or=(and(a.eq.1,b.not.in.(2,"3,4")),%0A not.and(c->>"x.y".eq." d,e "),)&a=gt.0';
  const condition = (name: string, op: string, value: unknown, negate = false) => ({
    kind: 'cond',
    ref: column(name),
    negate,
    op,
    value,
  });
  expect(parse(query).filters).toEqual([
    {
      kind: 'or',
      negate: true,
      items: [
        {
          kind: 'and',
          negate: false,
          items: [condition('a', 'eq', '1'), condition('b', 'in', ['2', '3,4'], true)],
        },
        {
          kind: 'and',
          negate: true,
          items: [
            { ...condition('c', 'eq', ' d,e '), ref: column('c', { key: 'x.y', asText: true }) },
          ],
        },
      ],
    },
    condition('a', 'gt', '0'),
  ]);
});

test('everything else of a query', () => {
  const parsed = parse(
    'order=a.desc.nullslast,b->c.d,e&limit=10&offset=0&on_conflict=a, b&columns="a","b"' +
      '&apps.app_id=eq.5&apps.name=neq.x&info->a.b=eq.1',
  );
  expect(parsed).toMatchObject({
    order: [
      { ref: column('a'), ascending: false, nulls: 'last' },
      { ref: column('b', { key: 'c.d', asText: false }), ascending: true, nulls: null },
      { ref: column('e'), ascending: true, nulls: null },
    ],
    limit: 10,
    offset: 0,
    onConflict: ['a', 'b'],
    columns: ['a', 'b'],
  });
  expect(parsed.embedFilters.get('apps')).toMatchObject([{ value: '5' }, { value: 'x' }]);
  expect(parsed.filters).toMatchObject([{ ref: column('info', { key: 'a.b', asText: false }) }]);
});

test.each([
  ['select=a(b', 'Unbalanced expression: a(b'],
  ['select=a;b', 'Invalid column: a;b'],
  ['select=a.b(c)', 'Invalid relation: a.b'],
  ['select=a!b-c(d)', 'Invalid relationship hint: b-c'],
  ['select=a::numeric(3)x', 'Invalid cast: numeric(3)x'],
  ['select=a::regclass', 'Invalid cast: regclass'],
  ['select=a->', 'Invalid JSON path: a->'],
  ['a->>b->c=eq.1', '->> must be the last JSON hop: a->>b->c'],
  ['a=5', 'Invalid filter: 5'],
  ['a=fts.x', 'Unsupported operator: fts'],
  ['a=in.1', 'Invalid in() list: 1'],
  ['or=a.eq.1', 'Invalid or filter: a.eq.1'],
  ['or=(a)', 'Invalid filter: a'],
  ['apps.order=a', 'Embedded order is not supported by the local client'],
  ['limit=-1', 'Invalid limit: -1'],
  ['offset=2.5', 'Invalid offset: 2.5'],
  ['on_conflict=a b', 'Invalid on_conflict column: a b'],
])('%s is refused', (query, message) => {
  expect(() => parse(query)).toThrow(PostgrestParseError);
  expect(() => parse(query)).toThrow(message);
});

test('what is nested too deeply for the database is refused', () => {
  const nested = (open: string, inner: string) => `${open.repeat(40)}${inner}${')'.repeat(40)}`;
  expect(() => parse(`or=(${nested('and(', 'a.eq.1')})`)).toThrow('Nested too deeply');
  expect(() => parse(`select=${nested('a(', 'b')}`)).toThrow('Nested too deeply');
});
