/** One ad of a public library as people saw it, with all that is known of it. */

import { useState } from 'react';
import type {
  AppleAdVariationDetail,
  AppleRepositoryAd,
  MetaLibraryAd,
} from '#common/ad-libraries.ts';
import { countryDisplayName } from '#renderer/data/countries.tsx';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { Choice } from '#renderer/ui/choice.tsx';
import { formatDateLong } from '#renderer/ui/formatters.ts';
import { Properties } from '#renderer/ui/layout/bar.tsx';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { Skeleton, Status } from '#renderer/ui/states.tsx';
import { MetaAdMedia } from './competitor-ad-card.tsx';
import {
  assetUrls,
  linkDomain,
  placementLabel,
  publisherLabel,
  refinementLabel,
  useAppleAdVariations,
} from './competitor-ads.ts';

type AppleAdDetailDialogProps = { ad: AppleRepositoryAd; onClose: () => void };

export function AppleAdDetailDialog({ ad, onClose }: AppleAdDetailDialogProps) {
  const variations = useAppleAdVariations(ad.adId);
  const country = countryDisplayName(ad.countryOrRegion);
  const icon = variations.data?.appIconVariations[0] ?? ad.adBanner?.iconPictureUrl;
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent className="max-h-[85vh] max-w-4xl">
        <DialogHeader>
          <DialogTitle>{ad.appName || 'Ad details'}</DialogTitle>
          <DialogDescription>
            {country} · {placementLabel(ad.placement)}
          </DialogDescription>
        </DialogHeader>
        <div className="grid gap-6 md:grid-cols-[280px_minmax(0,1fr)]">
          <div className="flex flex-col gap-4">
            <AdPreview ad={ad} />
            <Properties
              values={[
                ['Advertiser', ad.legalName || ad.developerName || '—'],
                ['Format', ad.format],
                [
                  'Country or region',
                  <span key="country" className="inline-flex items-center gap-1.5">
                    <CountryFlag code={ad.countryOrRegion} /> {country}
                  </span>,
                ],
                ['Parameters', refinementLabel(ad)],
                ['First impression', formatDateLong(ad.firstImpressionDate)],
                ['Latest impression', formatDateLong(ad.lastImpressionDate)],
              ]}
            />
            {icon && (
              <section className="grid gap-2">
                <h3 className="font-medium">App icon</h3>
                <img src={icon} alt="App icon" className="size-16 rounded-panel" />
              </section>
            )}
            <p className="text-label text-faint">
              Some embedded visual elements, such as star ratings and rating counts, may differ from
              the advertising as displayed.
            </p>
          </div>
          {variations.isPending ? (
            <Skeleton className="h-80" />
          ) : (
            <Variations ad={ad} detail={variations.data} />
          )}
        </div>
      </DialogContent>
    </Dialog>
  );
}

/** As the App Store shows it. */
function AdPreview({ ad: { adBanner, adAssets, appName } }: { ad: AppleRepositoryAd }) {
  const pictures = assetUrls(adAssets).slice(0, 3);
  const sellsInside = String(adBanner?.inAppPurchases) === 'true';
  return (
    <Panel tone="default" padding="sm" className="flex flex-col gap-3">
      <div className="flex items-center gap-2.5">
        {adBanner?.iconPictureUrl && (
          <img src={adBanner.iconPictureUrl} alt={appName} className="size-12 rounded-panel" />
        )}
        <div className="min-w-0 flex-1">
          <p title={adBanner?.subtitle ?? undefined} className="truncate font-medium">
            {adBanner?.subtitle ?? appName}
          </p>
          <p className="truncate text-label text-muted">{adBanner?.primaryCategory}</p>
        </div>
        <div className="text-center">
          <span className="rounded-full bg-selected px-3 py-1 text-label font-medium">Get</span>
          {sellsInside && <p className="mt-1.5 text-caption text-faint">In-App Purchases</p>}
        </div>
      </div>
      {pictures.length > 0 ? (
        <div className="grid grid-cols-3 gap-1.5">
          {pictures.map((url) => (
            <img key={url} src={url} alt="" className="aspect-9/19 rounded-control object-cover" />
          ))}
        </div>
      ) : (
        <p className="line-clamp-2 text-label text-muted">{adBanner?.shortDescription}</p>
      )}
    </Panel>
  );
}

type VariationsProps = {
  ad: AppleRepositoryAd;
  /** Without it the ad's own pictures must do. */
  detail: AppleAdVariationDetail | undefined;
};

function Variations({ ad, detail }: VariationsProps) {
  const [language, setLanguage] = useState<string | null>(null);
  const [device, setDevice] = useState<string | null>(null);
  const languages = detail?.adLocaleVariations ?? [];
  const wanted = language ?? detail?.defaultLanguageTag;
  const variation = languages.find(({ languageTag }) => languageTag === wanted) ?? languages[0];
  const devices = variation?.deviceAssets ?? [];
  const shown = devices.find(({ previewDevice }) => previewDevice === device) ?? devices[0];
  const pictures =
    [shown?.adAssets, detail?.adAssets, ad.adAssets]
      .map((assets) => assetUrls(assets ?? []))
      .find(({ length }) => length > 0) ?? [];
  const promotion = variation?.promotionalText ?? ad.adBanner?.promotionalText;
  return (
    <div className="flex min-w-0 flex-col gap-4">
      <div className="flex flex-wrap gap-2">
        {variation && (
          <Choice
            size="sm"
            aria-label="Language"
            options={languages.map(({ languageTag, languageDisplayName }) => ({
              value: languageTag,
              label: languageDisplayName || languageTag,
            }))}
            value={variation.languageTag}
            onChange={(next) => {
              setLanguage(next);
              setDevice(null);
            }}
          />
        )}
        {shown && devices.length > 1 && (
          <Choice
            size="sm"
            aria-label="Device"
            options={devices.map(({ previewDevice }) => ({
              value: previewDevice,
              label: previewDevice.replaceAll('_', ' '),
            }))}
            value={shown.previewDevice}
            onChange={setDevice}
          />
        )}
      </div>
      <Properties
        values={[
          ['App name', variation?.appName ?? ad.appName],
          ['Subtitle', variation?.subtitle ?? ad.adBanner?.subtitle ?? '—'],
          ...(promotion ? [['Promotional text', promotion] as const] : []),
        ]}
      />
      {pictures.length > 0 ? (
        <section
          aria-label="Screenshots and app previews"
          // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by the keyboard too
          tabIndex={0}
          className="flex snap-x gap-2 overflow-x-auto pb-2"
        >
          {pictures.map((url, index) => (
            <img
              key={url}
              src={url}
              alt={`Ad creative ${index + 1}`}
              loading="lazy"
              className="h-80 snap-start rounded-control"
            />
          ))}
        </section>
      ) : (
        <p className="text-muted">No creative assets for this ad variation.</p>
      )}
    </div>
  );
}

export function MetaAdDetailDialog({ ad, onClose }: { ad: MetaLibraryAd; onClose: () => void }) {
  const { bodies, titles, ctaText, videoUrl, linkUrl } = ad.creative;
  const domain = linkDomain(ad);
  const hasFooter = domain || titles[0] || ctaText;
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent className="max-w-xl">
        <DialogHeader>
          <DialogTitle>{ad.pageName ?? 'Meta ad'}</DialogTitle>
          <DialogDescription>Library ID {ad.libraryId}</DialogDescription>
        </DialogHeader>
        <Properties
          values={[
            [
              'State',
              <Status key="state" tone={ad.active ? 'success' : 'muted'}>
                {ad.active ? 'Active' : 'Inactive'}
              </Status>,
            ],
            ['Started', formatDateLong(ad.deliveryStartTime)],
            ...(ad.deliveryStopTime
              ? [['Ended', formatDateLong(ad.deliveryStopTime)] as const]
              : []),
            ['Platforms', ad.platforms.map(publisherLabel).join(', ') || '—'],
          ]}
        />
        <Panel tone="default" padding="none" className="shrink-0 overflow-hidden">
          <div className="p-4">
            <p className="font-medium">{ad.pageName ?? 'Unknown Page'}</p>
            <p className="text-label text-muted">Sponsored</p>
            {bodies[0] && <p className="mt-3 whitespace-pre-line">{bodies[0]}</p>}
          </div>
          {(ad.previewUrl || videoUrl) && (
            <div className="flex h-72 items-center justify-center bg-muted">
              <MetaAdMedia ad={ad} isPlayable />
            </div>
          )}
          {hasFooter && (
            <div className="flex items-center justify-between gap-4 border-t border-border p-4">
              <div className="min-w-0">
                <p className="truncate text-label text-muted">{domain}</p>
                <p className="font-medium">{titles[0]}</p>
                {linkUrl && (
                  <p title={linkUrl} className="truncate text-label text-faint">
                    {linkUrl}
                  </p>
                )}
              </div>
              {ctaText && (
                <span className="shrink-0 rounded-control border border-strong px-3 py-1">
                  {ctaText}
                </span>
              )}
            </div>
          )}
        </Panel>
        <Variants title="Titles" texts={titles} />
        <Variants title="Bodies" texts={bodies} />
      </DialogContent>
    </Dialog>
  );
}

/** The post above shows the first. */
function Variants({ title, texts }: { title: string; texts: readonly string[] }) {
  if (texts.length < 2) return null;
  return (
    <section>
      <h3 className="font-medium">{title}</h3>
      <ul className="mt-1 list-disc pl-4 text-muted">
        {[...new Set(texts)].map((text) => (
          <li key={text}>{text}</li>
        ))}
      </ul>
    </section>
  );
}
