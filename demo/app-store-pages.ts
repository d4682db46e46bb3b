/** An app's public product page: a page for people, with all that it shows as data in one script. */

import type { StoreListing } from './app-store-listings.ts';
import type { Country } from './company.ts';

const VERSION_WORDS: Readonly<Record<string, string>> = {
  de: 'Version',
  ja: 'バージョン',
  fr: 'Version',
};
const PURCHASE_WORDS: Readonly<Record<string, string>> = {
  de: 'In-App-Käufe',
  ja: 'アプリ内課金',
  fr: 'Achats intégrés',
};

export function productPage(
  listing: StoreListing,
  similar: readonly StoreListing[],
  country: Country,
  /** Of its pictures. */
  address: string,
): string {
  const { language } = country;
  const price = new Intl.NumberFormat(`${language}-${country.code}`, {
    style: 'currency',
    currency: country.currency,
  });
  const versionWord = VERSION_WORDS[language] ?? 'Version';
  const versions = listing.versions.map(({ version, day, notes }) => ({
    $kind: 'TitledParagraph',
    text: notes,
    primarySubtitle: `${versionWord} ${version}`,
    // As a browser writes a time.
    secondarySubtitle: String(new Date(`${day}T08:16:46Z`)),
  }));
  const pair = (leadingText: string, trailingText: string) => ({
    $kind: 'textPair',
    leadingText,
    trailingText,
  });
  const information = [
    { $kind: 'Annotation', title: 'Seller', summary: listing.developer, items: [] },
    {
      $kind: 'Annotation',
      title: 'Compatibility',
      items: [pair('iPhone', 'Requires iOS 17.0 or later.'), pair('iPad', 'iPadOS 17.0')],
    },
    { $kind: 'Annotation', title: 'Age Rating', summary: '4+', items: [] },
    ...(listing.purchases.length > 0
      ? [
          {
            $kind: 'Annotation',
            title: PURCHASE_WORDS[language] ?? 'In-App Purchases',
            summary: 'Yes',
            items_V3: listing.purchases.map(({ name, usdPrice }) =>
              pair(name, price.format(usdPrice * country.unitsPerUsd)),
            ),
          },
        ]
      : []),
  ];
  const data = {
    lockup: { adamId: listing.id, title: listing.name, subtitle: listing.subtitle },
    shelfMapping: {
      mostRecentVersion: {
        items: versions.slice(0, 1),
        seeAllAction: { pageData: { shelves: [{ items: versions }] } },
      },
      information: { items: information },
      similarItems: {
        items: similar.map(({ id, bundleId, name }) => ({
          $kind: 'Lockup',
          adamId: id,
          bundleId,
          title: name,
        })),
      },
      product_media_phone_: pictures(listing, address, 'phone', { width: 1290, height: 2796 }),
      product_media_pad_: pictures(listing, address, 'pad', { width: 2048, height: 2732 }),
    },
  };
  const script = JSON.stringify({ data: [{ intent: { id: listing.id }, data }] });
  return `<!DOCTYPE html><html lang="${language}"><head><title>${listing.name} - App Store</title></head>
<body><h1>${listing.name}</h1>
<script type="application/json" id="serialized-server-data">${script.replaceAll('<', '\\u003c')}</script>
</body></html>`;
}

function pictures(
  { id, screenshots }: StoreListing,
  address: string,
  device: 'phone' | 'pad',
  size: { width: number; height: number },
) {
  const items = Array.from({ length: screenshots[device] }, (_, place) => ({
    screenshot: {
      template: `${address}/${id}/${device}-${place + 1}/{w}x{h}{c}.{f}`,
      ...size,
    },
  }));
  return { items };
}
