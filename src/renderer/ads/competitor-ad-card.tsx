import type { ReactNode } from 'react';
import type { AppleRepositoryAd, MetaLibraryAd } from '#common/ad-libraries.ts';
import { countryDisplayName } from '#renderer/data/countries.tsx';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { Apple, Meta } from '#renderer/ui/brand-marks.tsx';
import { formatDateLong } from '#renderer/ui/formatters.ts';
import { Badge, Status } from '#renderer/ui/states.tsx';
import { assetUrls, placementLabel, videoUrl } from './competitor-ads.ts';

type AdGridCardProps = {
  /** Whose library tells of it. */
  source: ReactNode;
  media: ReactNode;
  onSelect: () => void;
  children: ReactNode;
};

function AdGridCard({ source, media, onSelect, children }: AdGridCardProps) {
  return (
    <button
      type="button"
      onClick={onSelect}
      className="flex min-w-0 flex-col overflow-hidden rounded-panel border border-border bg-card text-left transition-colors hover:border-strong"
    >
      <span className="relative flex h-64 w-full items-center justify-center gap-1.5 overflow-hidden bg-muted p-3">
        {media}
        <Badge variant="secondary" className="absolute top-2 left-2">
          {source}
        </Badge>
      </span>
      <span className="flex w-full flex-1 flex-col gap-2 p-3">{children}</span>
    </button>
  );
}

const APPLE = (
  <>
    <Apple />
    Apple
  </>
);
const META = (
  <>
    <Meta aria-hidden />
    Meta
  </>
);

export function AppleGridCard({ ad, onSelect }: { ad: AppleRepositoryAd; onSelect: () => void }) {
  return (
    <AdGridCard source={APPLE} media={<AppleGridMedia ad={ad} />} onSelect={onSelect}>
      <span>
        <span title={ad.appName} className="block truncate font-medium">
          {ad.appName}
        </span>
        {ad.adBanner?.subtitle && (
          <span className="line-clamp-2 text-label text-muted">{ad.adBanner.subtitle}</span>
        )}
      </span>
      <span className="flex flex-wrap gap-1">
        <Badge variant="outline">{placementLabel(ad.placement)}</Badge>
        <Badge variant="outline">{ad.format}</Badge>
      </span>
      <span className="mt-auto flex items-center justify-between gap-2 text-label text-muted">
        <span className="whitespace-nowrap">{formatDateLong(ad.firstImpressionDate)}</span>
        <span className="flex min-w-0 items-center gap-1.5">
          <CountryFlag code={ad.countryOrRegion} />
          <span className="truncate">{countryDisplayName(ad.countryOrRegion)}</span>
        </span>
      </span>
    </AdGridCard>
  );
}

function AppleGridMedia({ ad: { adAssets, adBanner } }: { ad: AppleRepositoryAd }) {
  const pictures = assetUrls(adAssets).slice(0, 3);
  const video = videoUrl(adAssets);
  if (pictures.length > 0) {
    return pictures.map((url) => (
      <img
        key={url}
        src={url}
        alt=""
        loading="lazy"
        className="max-h-full min-w-0 flex-1 rounded-control object-contain"
      />
    ));
  }
  if (video) {
    return (
      <>
        <video muted playsInline preload="metadata" src={video} className="max-h-full" />
        <Badge className="absolute bottom-2 left-2">Video</Badge>
      </>
    );
  }
  return (
    <span className="flex flex-col items-center gap-2 text-center">
      {adBanner?.iconPictureUrl && (
        <img
          src={adBanner.iconPictureUrl}
          alt=""
          loading="lazy"
          className="size-24 rounded-dialog border border-border"
        />
      )}
      {adBanner?.shortDescription && (
        <span className="line-clamp-3 text-label text-muted">{adBanner.shortDescription}</span>
      )}
    </span>
  );
}

export function MetaGridCard({ ad, onSelect }: { ad: MetaLibraryAd; onSelect: () => void }) {
  const { bodies, titles, videoUrl: video } = ad.creative;
  return (
    <AdGridCard
      source={META}
      media={
        <>
          <MetaAdMedia ad={ad} />
          {video && <Badge className="absolute bottom-2 left-2">Video</Badge>}
        </>
      }
      onSelect={onSelect}
    >
      <span>
        <span title={ad.pageName ?? undefined} className="block truncate font-medium">
          {ad.pageName}
        </span>
        <span className="line-clamp-3 text-label text-muted">{bodies[0] ?? titles[0]}</span>
      </span>
      <span className="mt-auto flex items-center justify-between gap-2 text-label text-muted">
        <span className="whitespace-nowrap">{formatDateLong(ad.deliveryStartTime)}</span>
        <Status tone={ad.active ? 'success' : 'muted'}>{ad.active ? 'Active' : 'Inactive'}</Status>
      </span>
    </AdGridCard>
  );
}

/** With `isPlayable` a video gets its controls. */
export function MetaAdMedia({ ad, isPlayable }: { ad: MetaLibraryAd; isPlayable?: boolean }) {
  const { previewUrl, creative } = ad;
  const { videoUrl: video, titles } = creative;
  const picture = previewUrl === video ? null : previewUrl;
  if (video && (isPlayable || !picture)) {
    return (
      <video
        controls={isPlayable}
        muted={!isPlayable}
        playsInline
        preload="metadata"
        poster={picture ?? undefined}
        src={video}
        className="max-h-full"
      />
    );
  }
  if (picture) {
    return (
      <img
        src={picture}
        alt="Ad creative"
        loading="lazy"
        referrerPolicy="no-referrer"
        className="max-h-full max-w-full rounded-control object-contain"
      />
    );
  }
  return <span className="text-center text-muted">{titles[0] ?? 'No preview available'}</span>;
}
