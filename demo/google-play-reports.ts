/**
 * The report files that Google Play writes into a developer's bucket, one a month. They come in every
 * dress that such files have: UTF-16 text, gzip and ZIP.
 */

import { crc32, deflateRawSync, gzipSync } from 'node:zlib';
import { addDays } from '#common/days.ts';
import { sumOf } from '#common/figures.ts';
import { HOUR_MS } from '#common/times.ts';
import {
  type Company,
  type CompanyApp,
  localPrice,
  PLAY_TRAFFIC_SOURCES,
  type PlayDay,
  playDay,
  playOrders,
  type Review,
  reviewsOf,
  searchTermsOf,
  usdRate,
} from './company.ts';

type ReportFile = {
  name: string;
  /** Changes with the content: this month's file grows every day. */
  generation: string;
  bytes: () => Buffer;
};

type Cell = string | number;
type Month = { yearMonth: string; days: string[] };
type Table = { header: string[]; rows: Cell[][] };

export type AndroidApp = CompanyApp & { packageName: string };

export function androidApps(company: Company): AndroidApp[] {
  return company.apps.filter((app): app is AndroidApp => app.packageName !== null);
}

/** In the order of their names, as the bucket lists them. */
export function reportFiles(company: Company): ReportFile[] {
  const files = monthsOf(company).flatMap((month) => {
    // A file is written anew until its last day's installs are counted.
    const lastCounted = addDays(month.days.at(-1) ?? company.lastDay, INSTALLS_DAYS_LATE);
    const writtenOn = lastCounted < company.lastDay ? lastCounted : company.lastDay;
    const file = (
      name: string,
      table: () => Table,
      pack: (text: string) => Buffer,
    ): ReportFile => ({
      name,
      generation: String(Date.parse(writtenOn) * 1000),
      bytes: () => pack(csv(table())),
    });
    const money = [
      file(
        `sales/salesreport_${month.yearMonth}.zip`,
        () => salesTable(company, month),
        (text) => zip({ [`salesreport_${month.yearMonth}.csv`]: Buffer.from(text) }),
      ),
      file(
        `earnings/earnings_${month.yearMonth}_8520-4417-1.zip`,
        () => earningsTable(company, month),
        (text) => zip({ [`PlayApps_${month.yearMonth}.csv`]: Buffer.from(text) }),
      ),
    ];
    const statistics = androidApps(company).flatMap((app) => {
      const tail = `${app.packageName}_${month.yearMonth}`;
      return [
        ...(['overview', 'country'] as const).flatMap((split) => [
          file(
            `stats/installs/installs_${tail}_${split}.csv`,
            () => installsTable(company, app, month, split),
            utf16,
          ),
          file(
            `stats/ratings/ratings_${tail}_${split}.csv`,
            () => ratingsTable(company, app, month, split),
            utf16,
          ),
        ]),
        ...(Object.keys(PARTS) as Part[]).map((split) =>
          file(
            `stats/installs/installs_${tail}_${split}.csv`,
            () => installsTable(company, app, month, split),
            utf16,
          ),
        ),
        file(
          `stats/crashes/crashes_${tail}_overview.csv.gz`,
          () => crashesTable(company, app, month),
          (text) => gzipSync(utf16(text)),
        ),
        file(
          `stats/store_performance/store_performance_${tail}_country.csv`,
          () => listingByCountry(company, app, month),
          (text) => Buffer.from(text),
        ),
        file(
          `stats/store_performance/store_performance_${tail}_traffic_source.zip`,
          () => listingBySource(company, app, month),
          (text) =>
            zip({ [`store_performance_${tail}_traffic_source.csv`]: utf16(text), 'notes/': null }),
        ),
        file(`reviews/reviews_${tail}.csv`, () => reviewsTable(company, app, month), utf16),
      ];
    });
    return [...money, ...statistics];
  });
  return files.sort((a, b) => (a.name < b.name ? -1 : 1));
}

function monthsOf(company: Company): Month[] {
  const months = Map.groupBy(company.days, (day) => day.slice(0, 7).replace('-', ''));
  return [...months].map(([yearMonth, days]) => ({ yearMonth, days }));
}

// The company's figures, added up as Google does

/** One app on one day in all countries. */
export function playTotals(company: Company, app: CompanyApp, day: string): PlayDay {
  const countries = company.countries.map((country) => playDay(app, country, day));
  const sum = (field: keyof PlayDay) => countries.reduce((total, one) => total + one[field], 0);
  const stars = countries.reduce((total, one) => total + one.averageRating * one.ratingsCount, 0);
  const ratingsCount = sum('ratingsCount');
  return {
    listingVisitors: sum('listingVisitors'),
    listingAcquisitions: sum('listingAcquisitions'),
    installs: sum('installs'),
    uninstalls: sum('uninstalls'),
    installBase: sum('installBase'),
    activeUsers: sum('activeUsers'),
    crashes: sum('crashes'),
    anrs: sum('anrs'),
    ratingsCount,
    averageRating: ratingsCount > 0 ? Number((stars / ratingsCount).toFixed(2)) : 0,
  };
}

/** Whole numbers in the given shares that add up to the total. */
function shareOut(total: number, shares: readonly number[]): number[] {
  let upTo = 0;
  let given = 0;
  return shares.map((share) => {
    upTo += share;
    const part = Math.round(total * upTo) - given;
    given += part;
    return part;
  });
}

// The tables

/** By what else installs are split, with the one part that has them all. */
const PARTS = {
  app_version: ['App Version Code', '412'],
  carrier: ['Carrier', 'Unknown'],
  device: ['Device', 'shiba'],
  language: ['Language', 'en_US'],
  os_version: ['Android OS Version', 'Android 16'],
} as const;

type Part = keyof typeof PARTS;
type Split = 'overview' | 'country' | Part;

/** Each day's rows: one for the day, or one for each country or other part. */
function dayRows(
  company: Company,
  app: AndroidApp,
  month: Month,
  split: Split,
  cells: (day: PlayDay) => Cell[],
): Cell[][] {
  return month.days.flatMap((day) => {
    if (split === 'country') {
      return company.countries.map((country) => [
        day,
        app.packageName,
        country.code,
        ...cells(playDay(app, country, day)),
      ]);
    }
    const part = split === 'overview' ? [] : [PARTS[split][1]];
    return [[day, app.packageName, ...part, ...cells(playTotals(company, app, day))]];
  });
}

function dayColumns(split: Split): string[] {
  const columns = ['Date', 'Package Name'];
  if (split === 'overview') return columns;
  return [...columns, split === 'country' ? 'Country' : PARTS[split][0]];
}

/** Google's statistics come later than its other reports. */
const INSTALLS_DAYS_LATE = 2;

export const lastInstallsDay = ({ lastDay }: Company) => addDays(lastDay, -INSTALLS_DAYS_LATE);

function installsTable(company: Company, app: AndroidApp, whole: Month, split: Split): Table {
  const last = lastInstallsDay(company);
  const month = { ...whole, days: whole.days.filter((day) => day <= last) };
  return {
    header: [
      ...dayColumns(split),
      'Daily Device Installs',
      'Daily Device Uninstalls',
      'Daily User Installs',
      'Daily User Uninstalls',
      'Active Device Installs',
      'Monthly Active Users',
    ],
    rows: dayRows(company, app, month, split, (day) => [
      day.installs,
      day.uninstalls,
      Math.round(day.installs * 0.94),
      Math.round(day.uninstalls * 0.94),
      day.installBase,
      Math.round(day.installBase * 0.46),
    ]),
  };
}

function ratingsTable(company: Company, app: AndroidApp, month: Month, split: Split): Table {
  return {
    header: [...dayColumns(split), 'Daily Average Rating', 'Total Average Rating'],
    rows: dayRows(company, app, month, split, (day) => [
      day.ratingsCount > 0 ? Math.round(day.averageRating) : 'NA',
      day.averageRating,
    ]),
  };
}

function crashesTable(company: Company, app: AndroidApp, month: Month): Table {
  return {
    header: [...dayColumns('overview'), 'Daily Crashes', 'Daily ANRs'],
    rows: dayRows(company, app, month, 'overview', (day) => [day.crashes, day.anrs]),
  };
}

const LISTING_COLUMNS = [
  'Store listing acquisitions',
  'Store listing visitors',
  'Store listing conversion rate',
];

const listingCells = (acquisitions: number, visitors: number): Cell[] => [
  acquisitions,
  visitors,
  visitors > 0 ? `${((acquisitions / visitors) * 100).toFixed(2)}%` : '',
];

function listingByCountry(company: Company, app: AndroidApp, month: Month): Table {
  return {
    header: ['Date', 'Package name', 'Country / region', ...LISTING_COLUMNS],
    rows: dayRows(company, app, month, 'country', (day) =>
      listingCells(day.listingAcquisitions, day.listingVisitors),
    ),
  };
}

type VisitPart = { source: string; term: string; share: number };

/** Search visits are listed by what was searched for, the others by their source alone. */
function visitParts(app: AndroidApp): VisitPart[] {
  const terms = searchTermsOf(app);
  return PLAY_TRAFFIC_SOURCES.flatMap(({ source, share }): VisitPart[] =>
    source === 'Google Play search'
      ? terms.map((term) => ({ source, term, share: share / terms.length }))
      : [{ source, term: '', share }],
  );
}

function listingBySource(company: Company, app: AndroidApp, month: Month): Table {
  const parts = visitParts(app);
  const shares = parts.map((part) => part.share);
  return {
    header: [
      'Date',
      'Package name',
      'Traffic source',
      'Search term',
      'UTM source',
      'UTM campaign',
      ...LISTING_COLUMNS,
    ],
    rows: month.days.flatMap((day) => {
      const totals = playTotals(company, app, day);
      const acquisitions = shareOut(totals.listingAcquisitions, shares);
      const visitors = shareOut(totals.listingVisitors, shares);
      return parts.map(({ source, term }, part) => [
        day,
        app.packageName,
        source,
        term,
        source === 'Third-party referrals' ? 'newsletter' : '',
        '',
        ...listingCells(acquisitions[part] ?? 0, visitors[part] ?? 0),
      ]);
    }),
  };
}

/** The time of day at which things happen here. */
export const timeOn = (day: string) => Date.parse(`${day}T09:30:00Z`);

/** No two in the same moment: reports tell some of them apart by nothing else. */
export const reviewTime = ({ day, id }: Pick<Review, 'day' | 'id'>) =>
  timeOn(day) + (Number(id.replace(/\D+/, '')) % HOUR_MS);

function reviewsTable(company: Company, app: AndroidApp, month: Month): Table {
  const reviews = reviewsOf(company, app, 'google').filter((one) => month.days.includes(one.day));
  return {
    header: [
      'Package Name',
      'App Version Code',
      'App Version Name',
      'Reviewer Language',
      'Device',
      'Review Submit Date and Time',
      'Review Submit Millis Since Epoch',
      'Review Last Update Date and Time',
      'Review Last Update Millis Since Epoch',
      'Star Rating',
      'Review Title',
      'Review Text',
      'Developer Reply Date and Time',
      'Developer Reply Millis Since Epoch',
      'Developer Reply Text',
      'Review Link',
    ],
    rows: reviews.map((review) => {
      const written = reviewTime(review);
      const replied = review.reply ? timeOn(addDays(review.day, 1)) : null;
      return [
        app.packageName,
        versionCode(review.version),
        review.version,
        review.country.language,
        'pixel9',
        isoSeconds(written),
        written,
        isoSeconds(written),
        written,
        review.rating,
        review.title,
        // People write in paragraphs.
        review.text.replace('. ', '.\n'),
        replied ? isoSeconds(replied) : '',
        replied ?? '',
        review.reply ?? '',
        // Reviews without words have no page of their own, and so no link.
        review.rating === 5 ? '' : `https://play.example/reviews?id=${review.id}&hl=en`,
      ];
    }),
  };
}

const isoSeconds = (time: number) => new Date(time).toISOString().replace(/\.\d+Z$/, 'Z');

export const versionCode = (version: string) => Number(version.replaceAll('.', ''));

type Order = {
  number: string;
  day: string;
  app: AndroidApp;
  title: string;
  sku: string;
  isSubscription: boolean;
  country: string;
  currency: string;
  price: number;
  proceeds: number;
};

function ordersOf(company: Company, month: Month): Order[] {
  return month.days.flatMap((day) =>
    androidApps(company).flatMap((app) =>
      app.products.flatMap((product) =>
        company.countries.flatMap((country) =>
          Array.from({ length: playOrders(app, product, country, day) }, (_, place) => ({
            number: `GPA.${day.replaceAll('-', '')}-${app.index}${country.code}-${product.appleId}-${place}`,
            day,
            app,
            title: `${product.name} (${app.name})`,
            sku: product.sku,
            isSubscription: product.period !== null,
            country: country.code,
            currency: country.currency,
            ...localPrice(product, country),
          })),
        ),
      ),
    ),
  );
}

/** Some customers get their money back on the same day. */
const isRefunded = ({ number }: Order) => number.endsWith('-3');

/** What customers of the app paid that day, in dollars and without what they got back. */
export function playRevenueOn(company: Company, app: CompanyApp, day: string): number {
  const orders = ordersOf(company, { yearMonth: '', days: [day] }).filter(
    (order) => order.app.appleId === app.appleId && !isRefunded(order),
  );
  return sumOf(orders.map(({ price, currency }) => price / (usdRate(currency, day) ?? 1)));
}

function salesTable(company: Company, month: Month): Table {
  return {
    header: [
      'Order Number',
      'Order Charged Date',
      'Order Charged Timestamp',
      'Financial Status',
      'Device Model',
      'Product Title',
      'Product ID',
      'Product Type',
      'SKU ID',
      'Currency of Sale',
      'Item Price',
      'Taxes Collected',
      'Charged Amount',
      'Country of Buyer',
    ],
    rows: ordersOf(company, month).flatMap((order) => {
      const row = (status: string, amount: number): Cell[] => [
        order.number,
        order.day,
        timeOn(order.day) / 1000,
        status,
        'pixel9',
        order.title,
        order.app.packageName,
        order.isSubscription ? 'subscription' : 'inapp',
        order.sku,
        order.currency,
        money(amount),
        '0.00',
        money(amount),
        order.country,
      ];
      const charged = row('Charged', order.price);
      return isRefunded(order) ? [charged, row('Refund', -order.price)] : [charged];
    }),
  };
}

function earningsTable(company: Company, month: Month): Table {
  return {
    header: [
      'Description',
      'Transaction Date',
      'Transaction Time',
      'Transaction Type',
      'Product Title',
      'Product id',
      'Product Type',
      'Sku Id',
      'Buyer Country',
      'Buyer Currency',
      'Amount (Buyer Currency)',
      'Currency Conversion Rate',
      'Merchant Currency',
      'Amount (Merchant Currency)',
    ],
    rows: ordersOf(company, month).flatMap((order) => {
      const rate = usdRate(order.currency, order.day) ?? 1;
      const row = (type: string, sign: 1 | -1): Cell[] => [
        order.number,
        AMERICAN_DATE.format(timeOn(order.day)),
        '2:30:00 AM PDT',
        type,
        order.title,
        order.app.packageName,
        order.isSubscription ? '2' : '0',
        order.sku,
        order.country,
        order.currency,
        money(sign * order.proceeds),
        (1 / rate).toFixed(6),
        'USD',
        ((sign * order.proceeds) / rate).toFixed(2),
      ];
      const charged = row('Charge', 1);
      return isRefunded(order) ? [charged, row('Charge refund', -1)] : [charged];
    }),
  };
}

const MONEY = new Intl.NumberFormat('en-US', {
  minimumFractionDigits: 2,
  maximumFractionDigits: 2,
});
const AMERICAN_DATE = new Intl.DateTimeFormat('en-US', { dateStyle: 'medium', timeZone: 'UTC' });

/** With thousands separators, as these reports write it. */
const money = (amount: number) => MONEY.format(amount);

// From a table to bytes

function csv({ header, rows }: Table): string {
  const line = (cells: Cell[]) =>
    cells
      .map(String)
      .map((cell) => (/[",\n]/.test(cell) ? `"${cell.replaceAll('"', '""')}"` : cell))
      .join(',');
  return `${[header, ...rows].map(line).join('\n')}\n`;
}

const utf16 = (text: string) => Buffer.from(`\uFEFF${text}`, 'utf16le');

/** A ZIP file; an entry without content is a folder. */
export function zip(entries: Record<string, Buffer | null>): Buffer {
  const files: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const [name, content] of Object.entries(entries)) {
    const data = content ? deflateRawSync(content) : Buffer.alloc(0);
    const nameBytes = Buffer.from(name);
    // What the local header and the directory's record have in common, from the version needed on.
    const shared = Buffer.alloc(26);
    shared.writeUInt16LE(20, 0);
    shared.writeUInt16LE(content ? 8 : 0, 4);
    shared.writeUInt32LE(content ? crc32(content) : 0, 10);
    shared.writeUInt32LE(data.length, 14);
    shared.writeUInt32LE(content?.length ?? 0, 18);
    shared.writeUInt16LE(nameBytes.length, 22);
    const local = Buffer.concat([Buffer.from('PK\x03\x04'), shared, nameBytes, data]);
    const place = Buffer.alloc(14);
    place.writeUInt32LE(offset, 10);
    directory.push(Buffer.from('PK\x01\x02\x14\x00'), shared, place, nameBytes);
    files.push(local);
    offset += local.length;
  }
  const end = Buffer.alloc(18);
  const count = Object.keys(entries).length;
  end.writeUInt16LE(count, 4);
  end.writeUInt16LE(count, 6);
  end.writeUInt32LE(Buffer.concat(directory).length, 8);
  end.writeUInt32LE(offset, 12);
  return Buffer.concat([...files, ...directory, Buffer.from('PK\x05\x06'), end]);
}
