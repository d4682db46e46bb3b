import { gzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { zip } from '../../../demo/google-play-reports.ts';
import {
  decodeReportBuffer,
  decodeReportPayloads,
  extractZipEntries,
  inferPackageName,
  inferReportType,
  normalizeDateValue,
  normalizeReportsBucket,
  parseCsv,
  parseIsoTimestamp,
  parseNumber,
  parseRate,
  parseReportYearMonth,
  playReportImportPriority,
  recentReportYearMonths,
} from './report-files.ts';

test.each([
  ['stats/installs/installs_com.example.app_202401_overview.csv', 'installs', '202401', 2],
  ['stats/installs/installs_com.example.app_202401_country.csv', 'installs', '202401', 20],
  ['stats/crashes/crashes_com.my_co.app_202401_app_version.csv.gz', 'crashes', '202401', 20],
  ['stats/store_performance/store_performance_a.b_202412.ZIP', 'store_performance', '202412', 5],
  ['sales/salesreport_202401.zip', 'sales', '202401', 0],
  ['sales/salesreport_200912.zip', 'sales', null, 0],
  ['earnings/earnings_202413_8520-1.zip', 'earnings', null, 1],
  ['reviews/reviews_com.example.app_202402.csv', 'reviews', '202402', 6],
  ['other/notes.txt', 'unknown', null, 20],
])('%s is %s', (name, type, yearMonth, priority) => {
  expect(inferReportType(name)).toBe(type);
  expect(parseReportYearMonth(name)).toBe(yearMonth);
  expect(playReportImportPriority(name)).toBe(priority);
});

test.each([
  ['stats/installs/installs_com.example.app_202401_overview.csv', 'com.example.app'],
  ['stats/store_performance/store_performance_com.my_co.app_202401_country.csv', 'com.my_co.app'],
  ['sales/salesreport_202401.zip', undefined],
  ['stats/installs/installs_202401.csv', undefined],
])('%s is about %s', (name, expected) => {
  expect(inferPackageName({ app: 'Tidewatch' }, name)).toBe(expected);
  expect(inferPackageName({ package: ' org.other ' }, name)).toBe('org.other');
});

test('months go back over the new year, and a bucket is found in what was pasted', () => {
  expect(recentReportYearMonths(new Date('2024-01-15T00:00:00Z'))).toEqual(['202401', '202312']);
  expect(recentReportYearMonths(new Date('2024-03-31T23:00:00Z'), 0)).toEqual(['202403']);
  expect(normalizeReportsBucket(' gs://my-bucket/stats/installs/ ')).toBe('my-bucket');
  expect(normalizeReportsBucket('gs:///')).toBeNull();
});

test.each([
  ['UTF-16, little end first', [0xff, 0xfe, 0x64, 0, 0x61, 0]],
  ['UTF-16, big end first, with an odd last byte', [0xfe, 0xff, 0, 0x64, 0, 0x61, 0]],
  ['UTF-8 with its mark', [0xef, 0xbb, 0xbf, 0x64, 0x61]],
  ['gzip of UTF-16', [...gzipSync(Buffer.from('\uFEFFda', 'utf16le'))]],
])('reads %s', (_, bytes) => {
  expect(decodeReportBuffer(Buffer.from(bytes))).toBe('da');
});

test('a ZIP gives its tables, and all its entries when none is called one', () => {
  const tables = zip({
    'a.csv': Buffer.from('one'),
    'notes/': null,
    'b.txt.gz': gzipSync('two'),
    'c.pdf': Buffer.from('no table'),
    'blank.csv': Buffer.from('\n'),
  });
  expect(decodeReportPayloads(tables)).toEqual(['one', 'two']);
  expect(decodeReportBuffer(tables)).toBe('one\ntwo');
  expect(decodeReportPayloads(zip({ 'a.dat': Buffer.from('one') }))).toEqual(['one']);
});

test('a damaged ZIP gives what can still be read', () => {
  const whole = zip({ 'a.csv': Buffer.from('one'), 'b.csv': Buffer.from('two') });
  const names = (bytes: Buffer) => extractZipEntries(bytes).map((entry) => entry.name);
  const end = whole.length - 22;

  const manyEntries = Buffer.from(whole);
  manyEntries.writeUInt16LE(0xffff, end + 10);
  expect(names(manyEntries)).toEqual(['a.csv', 'b.csv']);
  expect(names(whole.subarray(0, whole.indexOf('PK\x01\x02')))).toEqual(['a.csv', 'b.csv']);

  const unknownMethod = Buffer.from(whole);
  unknownMethod.writeUInt16LE(12, whole.indexOf('PK\x01\x02') + 10);
  expect(names(unknownMethod)).toEqual(['b.csv']);

  const sizeUnknown = Buffer.from(whole.subarray(0, whole.indexOf('PK\x01\x02')));
  const second = sizeUnknown.indexOf('PK\x03\x04', 4);
  sizeUnknown.writeUInt16LE(8, second + 6);
  sizeUnknown.writeUInt32LE(0, second + 18);
  expect(names(sizeUnknown)).toEqual(['a.csv']);
  expect(decodeReportBuffer(whole.subarray(0, 20))).toBe('');
});

test('cells keep their quotes, separators and line breaks', () => {
  const text =
    '\nDate,Country / Region,Amount (Merchant Currency),Text\r\n' +
    '1,"a, ""b""",,"first\nsecond ""line""\n\nlast"\r\n' +
    '2,5" wide,x,y,beyond\n' +
    'Date,Country / Region,Amount (Merchant Currency),Text\n' +
    '3\n';
  const row = (date: string, country_region = '', amount_merchant_currency = '', words = '') => ({
    date,
    country_region,
    amount_merchant_currency,
    text: words,
  });
  const rows = parseCsv(text);
  expect(rows[0]).toEqual(row('1', 'a, "b"', '', 'first\nsecond "line"\n\nlast'));
  expect(rows.map((one) => one.date)).toEqual(['1', '2', '3']);
  expect(rows[2]).toEqual(row('3'));
});

test('the first line decides on the separator, and a header alone has no rows', () => {
  expect(parseCsv('a\tb\tc,d\n1\t2,5\t3')).toEqual([{ a: '1', b: '2,5', cd: '3' }]);
  expect(parseCsv('a\tb,c\n1\t2,3')).toEqual([{ a_b: '1\t2', c: '3' }]);
  expect(parseCsv('a,b\n\n')).toEqual([]);
});

test('numbers, rates, days and times', () => {
  expect(['1,234.50', '€12', '$-3', '40%', 'N/A', '', '0x10', '1e3'].map(parseNumber)).toEqual([
    1234.5, 12, -3, 40, 0, 0, 0, 1000,
  ]);
  expect(['12.5%', '0.125', 'x'].map(parseRate)).toEqual([0.125, 0.125, 0]);
  expect(
    ['3/7/24', '2024-03-07', 'Mar 7, 2024', '2024-03-07T23:30:00-05:00', 'soon', ' '].map(
      normalizeDateValue,
    ),
  ).toEqual(['2024-03-07', '2024-03-07', '2024-03-07', '2024-03-08', undefined, undefined]);
  expect(['2024-03-07T10:15:00Z', '2024-03-07T10:15:00', 'never'].map(parseIsoTimestamp)).toEqual([
    '2024-03-07T10:15:00.000Z',
    '2024-03-07T10:15:00.000Z',
    undefined,
  ]);
});
