/**
 * The monthly report files of a Play developer account: what an object's name tells, how its bytes
 * become text (ZIP, gzip, UTF-16 or UTF-8), and how rows and cells are read.
 */

import { inflateRawSync } from 'node:zlib';
import { type DayWindow, isoDay } from '#common/days.ts';
import { gunzipped, MAX_FILE_BYTES } from '#node/request.ts';

export type GooglePlayReportType =
  | 'store_performance'
  | 'installs'
  | 'ratings'
  | 'crashes'
  | 'reviews'
  | 'sales'
  | 'earnings'
  | 'unknown';

/** The bucket's name, however it was pasted: with its scheme, with a folder behind it, or bare. */
export function normalizeReportsBucket(typed: string | null | undefined): string | null {
  const path = (typed ?? '').trim().replace(/^gs:\/\//, '');
  return path.replace(/^\/+/, '').split('/')[0]?.trim() || null;
}

// What an object's name tells

const fileNameOf = (objectName: string) => objectName.slice(objectName.lastIndexOf('/') + 1);

/** The file name without its extensions. */
const stemOf = (objectName: string) =>
  fileNameOf(objectName)
    .replace(/\.gz$/i, '')
    .replace(/\.(?:csv|zip)$/i, '');

export function inferReportType(objectName: string): GooglePlayReportType {
  if (objectName.includes('stats/store_performance/')) return 'store_performance';
  if (objectName.includes('stats/installs/')) return 'installs';
  if (objectName.includes('stats/ratings/')) return 'ratings';
  if (objectName.includes('stats/crashes/')) return 'crashes';
  if (objectName.includes('reviews/')) return 'reviews';
  if (objectName.includes('sales/') || /salesreport/i.test(objectName)) return 'sales';
  if (objectName.includes('earnings/') || /(?:^|\/)earnings_/i.test(objectName)) return 'earnings';
  return 'unknown';
}

/** The month that the file covers, as `YYYYMM`. */
export function parseReportYearMonth(objectName: string): string | null {
  const name = /_(\d{6})(?:_[a-z]\w*)?\.(?:csv|csv\.gz|zip)$/i.exec(fileNameOf(objectName));
  const yearMonth = name?.[1];
  if (!yearMonth) return null;
  const year = Number(yearMonth.slice(0, 4));
  const month = Number(yearMonth.slice(4));
  return year >= 2010 && year <= 2100 && month >= 1 && month <= 12 ? yearMonth : null;
}

/** The first and the last day of that month. */
export function reportDays(objectName: string): DayWindow | null {
  const yearMonth = parseReportYearMonth(objectName);
  if (!yearMonth) return null;
  const [year, month] = [yearMonth.slice(0, 4), yearMonth.slice(4)];
  return { from: `${year}-${month}-01`, to: isoDay(Date.UTC(Number(year), Number(month), 0)) };
}

export function reportYearMonthRank(objectName: string): number {
  return Number(parseReportYearMonth(objectName) ?? 0);
}

/** The current month and the ones before it, newest first. */
export function recentReportYearMonths(now: Date = new Date(), count = 2): string[] {
  return Array.from({ length: Math.max(1, Math.trunc(count)) }, (_, back) => {
    const month = Date.UTC(now.getUTCFullYear(), now.getUTCMonth() - back, 1);
    return isoDay(month).slice(0, 7).replace('-', '');
  });
}

/** Files that split a month's figures by country, version and the like; their rows are no day totals. */
export function isDimensionReport(objectName: string): boolean {
  const dimension = /_\d{6}_(\w+)$/.exec(stemOf(objectName))?.[1];
  return dimension !== undefined && dimension !== 'overview';
}

/** Reports split by anything else than the country repeat the totals, and no table holds their parts. */
export function isStoredReport(objectName: string): boolean {
  const isSplit = ['installs', 'ratings', 'crashes'].includes(inferReportType(objectName));
  return !isSplit || !isDimensionReport(objectName) || stemOf(objectName).endsWith('_country');
}

const OVERVIEW_PRIORITY: Partial<Record<GooglePlayReportType, number>> = {
  installs: 2,
  ratings: 3,
  crashes: 4,
  store_performance: 5,
};

/** Smaller is imported first: money, then totals, then what only splits them. */
export function playReportImportPriority(objectName: string): number {
  const type = inferReportType(objectName);
  if (type === 'sales') return 0;
  if (type === 'earnings') return 1;
  const isOverview = /_\d{6}(?:_overview)?$/.test(stemOf(objectName));
  return isOverview ? (OVERVIEW_PRIORITY[type] ?? 6) : 20;
}

// From bytes to text

export type ZipEntry = { name: string; data: Buffer };

const LOCAL_HEADER = 0x04034b50;
const CENTRAL_HEADER = 0x02014b50;
const CENTRAL_DIRECTORY_END = 0x06054b50;
const DATA_DESCRIPTOR = 0x08074b50;

const isZip = (bytes: Buffer) => bytes.length >= 4 && bytes.readUInt32LE(0) === LOCAL_HEADER;

/** The readable entries; damaged ones are left out. */
export function extractZipEntries(bytes: Buffer): ZipEntry[] {
  const entries = entriesOfCentralDirectory(bytes);
  return entries.length > 0 ? entries : entriesOfLocalHeaders(bytes);
}

function entriesOfCentralDirectory(bytes: Buffer): ZipEntry[] {
  const directory = findCentralDirectory(bytes);
  if (!directory) return [];
  const entries: ZipEntry[] = [];
  let at = directory.offset;
  for (let index = 0; index < directory.count && at + 46 <= bytes.length; index += 1) {
    if (bytes.readUInt32LE(at) !== CENTRAL_HEADER) break;
    const method = bytes.readUInt16LE(at + 10);
    const size = bytes.readUInt32LE(at + 20);
    const nameEnd = at + 46 + bytes.readUInt16LE(at + 28);
    const header = bytes.readUInt32LE(at + 42);
    if (nameEnd > bytes.length) break;
    const name = bytes.toString('utf8', at + 46, nameEnd);
    at = nameEnd + bytes.readUInt16LE(at + 30) + bytes.readUInt16LE(at + 32);

    if (name.endsWith('/') || header + 30 > bytes.length) continue;
    const start = header + 30 + bytes.readUInt16LE(header + 26) + bytes.readUInt16LE(header + 28);
    if (start + size > bytes.length) continue;
    const data = inflate(method, bytes.subarray(start, start + size));
    if (data) entries.push({ name, data });
  }
  return entries;
}

function findCentralDirectory(bytes: Buffer): { count: number; offset: number } | null {
  const first = Math.max(0, bytes.length - 65_557);
  for (let at = bytes.length - 22; at >= first; at -= 1) {
    if (bytes.readUInt32LE(at) !== CENTRAL_DIRECTORY_END) continue;
    const count = bytes.readUInt16LE(at + 10);
    const offset = bytes.readUInt32LE(at + 16);
    return count === 0xffff || offset >= bytes.length ? null : { count, offset };
  }
  return null;
}

/** For files whose directory is missing or too large for its own fields: entry after entry. */
function entriesOfLocalHeaders(bytes: Buffer): ZipEntry[] {
  const entries: ZipEntry[] = [];
  let at = 0;
  while (at + 30 <= bytes.length && bytes.readUInt32LE(at) === LOCAL_HEADER) {
    const sizeFollows = (bytes.readUInt16LE(at + 6) & 8) !== 0;
    const method = bytes.readUInt16LE(at + 8);
    const size = bytes.readUInt32LE(at + 18);
    const nameEnd = at + 30 + bytes.readUInt16LE(at + 26);
    const start = nameEnd + bytes.readUInt16LE(at + 28);
    if (start > bytes.length || (sizeFollows && size === 0)) break;
    const name = bytes.toString('utf8', at + 30, nameEnd);
    const end = Math.min(start + size, bytes.length);
    if (!name.endsWith('/')) {
      const data = inflate(method, bytes.subarray(start, end));
      if (data) entries.push({ name, data });
    }
    at = end;
    if (sizeFollows) {
      const isMarked = at + 4 <= bytes.length && bytes.readUInt32LE(at) === DATA_DESCRIPTOR;
      at += isMarked ? 16 : 12;
    }
  }
  return entries;
}

function inflate(method: number, data: Buffer): Buffer | null {
  if (method === 0) return data;
  if (method !== 8) return null;
  try {
    return inflateRawSync(data, { maxOutputLength: MAX_FILE_BYTES });
  } catch {
    // One damaged entry must not cost the others.
    return null;
  }
}

/** The texts of a file: one for each table that a ZIP holds, otherwise the one. */
export function decodeReportPayloads(bytes: Buffer): string[] {
  if (!isZip(bytes)) return [decodeReportBuffer(bytes)];
  const entries = extractZipEntries(bytes);
  const tables = entries.filter((entry) => /\.(?:csv|txt)(?:\.gz)?$/i.test(entry.name));
  return (tables.length > 0 ? tables : entries).flatMap((entry) => {
    try {
      const text = decodeReportBuffer(entry.data);
      return text.trim() ? [text] : [];
    } catch {
      // As with a damaged entry: the others still count.
      return [];
    }
  });
}

export function decodeReportBuffer(bytes: Buffer): string {
  if (isZip(bytes)) return decodeReportPayloads(bytes).join('\n');
  return decodeText(gunzipped(bytes));
}

function decodeText(bytes: Buffer): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return bytes.toString('utf16le', 2);
  if (bytes[0] === 0xfe && bytes[1] === 0xff) {
    const pairs = Buffer.from(bytes.subarray(2, bytes.length - (bytes.length % 2)));
    return pairs.swap16().toString('utf16le');
  }
  return bytes.toString('utf8').replace(/^\uFEFF/, '');
}

// From text to rows

/** One data line, by normalised column name; a column that the line lacks is the empty text. */
export type CsvRow = Record<string, string>;

export function parseCsv(text: string): CsvRow[] {
  return [...csvRows(text)];
}

/** Row after row, so that a large report never lies in memory as rows. */
export function* csvRows(text: string): Generator<CsvRow> {
  const lines = linesOf(text);
  let headerLine = '';
  let separator = ',';
  let headers: string[] = [];
  for (let line = lines.next(); line !== null; line = lines.next()) {
    // A ZIP with several tables repeats the header line within the joined text.
    if (line.trim() === '' || line === headerLine) continue;
    if (headers.length === 0) {
      headerLine = line;
      separator = countOf(line, '\t') > countOf(line, ',') ? '\t' : ',';
      headers = splitCsvRow(line, separator).cells.map(normalizeHeader);
      continue;
    }
    let { cells, isOpen } = splitCsvRow(line, separator);
    const rest = isOpen ? lines.throughOddQuote() : null;
    if (rest !== null) ({ cells } = splitCsvRow(`${line}\n${rest}`, separator));
    const row: CsvRow = {};
    for (let column = 0; column < headers.length; column += 1) {
      row[headers[column] ?? ''] = cells[column]?.trim() ?? '';
    }
    yield row;
  }
}

type Lines = {
  next: () => string | null;
  /**
   * The lines up to the next one with an odd number of quotes: there ends the quoted cell that the last
   * line left open. Null, and nothing is taken, when there is none.
   */
  throughOddQuote: () => string | null;
};

function linesOf(text: string): Lines {
  let at = 0;
  const next = () => {
    if (at >= text.length) return null;
    const found = text.indexOf('\n', at);
    const end = found < 0 ? text.length : found;
    const line = text.slice(at, text[end - 1] === '\r' && end > at ? end - 1 : end);
    at = end + 1;
    return line;
  };
  return {
    next,
    throughOddQuote: () => {
      const start = at;
      const taken: string[] = [];
      for (let line = next(); line !== null; line = next()) {
        taken.push(line);
        if (countOf(line, '"') % 2 === 1) return taken.join('\n');
      }
      at = start;
      return null;
    },
  };
}

function countOf(text: string, character: string): number {
  let count = 0;
  for (let at = text.indexOf(character); at >= 0; at = text.indexOf(character, at + 1)) count += 1;
  return count;
}

function normalizeHeader(header: string): string {
  return header
    .trim()
    .toLowerCase()
    .replace(/[\s/-]+/g, '_')
    .replace(/[^a-z0-9_]/g, '');
}

/**
 * The cells of one line. `isOpen` says that it ends within a cell that began with a quote: a review with
 * line breaks. A lone quote in the middle of a cell, such as an inch sign, opens nothing.
 */
function splitCsvRow(line: string, separator: string): { cells: string[]; isOpen: boolean } {
  if (!line.includes('"')) return { cells: line.split(separator), isOpen: false };
  const cells: string[] = [];
  let cell = '';
  let isQuoted = false;
  let beganWithQuote = false;
  for (let at = 0; at < line.length; at += 1) {
    const character = line[at];
    if (character === '"' && isQuoted && line[at + 1] === '"') {
      cell += '"';
      at += 1;
    } else if (character === '"') {
      if (!isQuoted) beganWithQuote = cell === '';
      isQuoted = !isQuoted;
    } else if (character === separator && !isQuoted) {
      cells.push(cell);
      cell = '';
    } else {
      cell += character;
    }
  }
  cells.push(cell);
  return { cells, isOpen: isQuoted && beganWithQuote };
}

// From cells to values

/** The first of the columns that has a value: Google writes "NA" where there is none. */
export function firstValue(row: CsvRow, columns: readonly string[]): string | undefined {
  for (const column of columns) {
    const value = row[column];
    if (value?.trim() && value.trim() !== 'NA') return value;
  }
  return undefined;
}

export function firstNumber(row: CsvRow, columns: readonly string[]): number | undefined {
  const value = firstValue(row, columns);
  return value === undefined ? undefined : parseNumber(value);
}

export function firstRate(row: CsvRow, columns: readonly string[]): number | undefined {
  const value = firstValue(row, columns);
  return value === undefined ? undefined : parseRate(value);
}

/** A number with its thousands separators and money signs; 0 for anything else. */
export function parseNumber(text: string | null | undefined): number {
  const plain = (text ?? '')
    .replace(/[,$€£]/g, '')
    .trim()
    .replace(/%$/, '')
    .trim();
  return /^[+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?$/i.test(plain) ? finite(Number(plain)) : 0;
}

const finite = (number: number) => (Number.isFinite(number) ? number : 0);

/** A fraction: both "12.5%" and "0.125" are 0.125. */
export function parseRate(text: string | null | undefined): number {
  const number = parseNumber(text);
  return text?.trim().endsWith('%') ? number / 100 : number;
}

export function normalizeDateValue(text: string | null | undefined): string | undefined {
  const value = text?.trim() ?? '';
  if (!value || /^\d{4}-\d{2}-\d{2}$/.test(value)) return value || undefined;
  const american = /^(\d{1,2})\/(\d{1,2})\/(\d{2,4})$/.exec(value);
  if (american) {
    const [, month = '', day = '', year = ''] = american;
    const fullYear = year.length === 2 ? `20${year}` : year.padStart(4, '0');
    return `${fullYear}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  }
  const time = parseTime(value);
  return time === null ? undefined : isoDay(time);
}

export function parseIsoTimestamp(text: string | null | undefined): string | undefined {
  const time = parseTime(text?.trim() ?? '');
  return time === null ? undefined : new Date(time).toISOString();
}

/** A time without a zone is UTC, not the zone of this machine: "Mar 7, 2024" is the same day everywhere. */
function parseTime(text: string): number | null {
  if (!text) return null;
  const hasZone = /:\d{2}(?:\.\d+)?\s*(?:[ap]m)?\s*(?:z|[a-z]{3,4}|[+-]\d{2}:?\d{2})$/i.test(text);
  const time = hasZone ? Date.parse(text) : Date.parse(`${text.replace(/(\d)T(\d)/, '$1 $2')} UTC`);
  return Number.isNaN(time) ? null : time;
}

/** Leaves out what has no value, so that writing the record keeps what is stored of it; 0 stays. */
export function compactRow<Row extends object>(row: Row): Row {
  return Object.fromEntries(
    Object.entries(row).filter(
      ([, value]) => value !== null && value !== undefined && value !== '',
    ),
  ) as Row;
}

const PACKAGE_COLUMNS = [
  'package_name',
  'package',
  'app_package_name',
  'application_id',
  'app_id',
  'app',
  'product_id',
  'productid',
  'package_id',
];

export function inferPackageName(row: CsvRow, objectName = ''): string | undefined {
  const value = firstValue(row, PACKAGE_COLUMNS)?.trim();
  return value?.includes('.') ? value : packageOfObject(objectName);
}

/** `installs_com.example.app_202401_country.csv` is about `com.example.app`. */
function packageOfObject(objectName: string): string | undefined {
  const name = stemOf(objectName).replace(/^(?:store_performance|[a-z]+)_/, '');
  return /^([a-z]\w*(?:\.\w+)+)_\d{6}(?:_[a-z]\w*)?$/i.exec(name)?.[1];
}
