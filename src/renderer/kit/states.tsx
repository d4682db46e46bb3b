import { Inbox } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import {
  AppIconThumb,
  Badge,
  type BadgeVariant,
  DeltaBadge,
  EmptyState,
  ErrorState,
  FeedbackBanner,
  InlineError,
  LoadingState,
  Progress,
  Skeleton,
} from '#renderer/ui/states.tsx';
import { Exhibit } from './exhibit.tsx';

const BADGES: BadgeVariant[] = [
  'default',
  'secondary',
  'outline',
  'muted',
  'success',
  'warning',
  'info',
  'highlight',
  'destructive',
];

const APP_ICON = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 8 8"><path fill="#5aa9ff" d="M0 0h8v8H0z"/><path fill="#0b0b0e" d="M2 5q1-3 2 0t2 0v1H2z"/></svg>',
)}`;

export function StatesExhibits() {
  return (
    <>
      <Exhibit name="EmptyState">
        <div className="grid w-full gap-4 sm:grid-cols-2">
          <EmptyState
            icon={Inbox}
            title="No reviews yet"
            description="Reviews of your apps show here as soon as they are in their stores."
            action={<Button size="sm">Add an app</Button>}
          />
          <EmptyState
            tone="dashed"
            icon={Inbox}
            title="No saved reports"
            description="Save a report to find it again."
            footer="Reports stay on this computer."
          />
          <EmptyState dense tone="warning" icon={Inbox} title="The key expires tomorrow" />
          <EmptyState
            dense
            tone="destructive"
            icon={Inbox}
            title="The sync was refused"
            errorMessage="The service answered with status 403."
          />
        </div>
      </Exhibit>
      <Failures />
      <Exhibit name="LoadingState, Skeleton">
        <div className="grid w-full gap-4 sm:grid-cols-3">
          <LoadingState size="sm" label="Loading reviews…" className="border border-border" />
          <LoadingState label="Loading reviews…" className="border border-border" />
          <div className="flex flex-col gap-2">
            <Skeleton className="h-4 w-1/3" />
            <Skeleton className="h-20 w-full" />
            <Skeleton className="h-4 w-2/3" />
          </div>
        </div>
      </Exhibit>
      <Exhibit name="FeedbackBanner" column>
        <FeedbackBanner>The key was refused. Check that it belongs to this account.</FeedbackBanner>
        <FeedbackBanner tone="warning">Two of five reports are missing.</FeedbackBanner>
        <FeedbackBanner tone="success">Connected.</FeedbackBanner>
        <FeedbackBanner showIcon={false}>Without an icon.</FeedbackBanner>
      </Exhibit>
      <Exhibit name="Badge">
        {BADGES.map((variant) => (
          <Badge key={variant} variant={variant}>
            {variant}
          </Badge>
        ))}
        {BADGES.map((variant) => (
          <Badge key={variant} variant={variant} size="sm" dot>
            {variant}
          </Badge>
        ))}
      </Exhibit>
      <Exhibit name="DeltaBadge">
        <DeltaBadge value={12.34} />
        <DeltaBadge value={-3} format={(places) => `${places} places`} />
        <DeltaBadge value={0} />
        <DeltaBadge value={4} size="sm" showIcon={false} format={(_, signed) => `+${signed}`} />
      </Exhibit>
      <Exhibit name="Progress, Spinner" column>
        <Progress aria-label="Import" value={40} />
        <Progress aria-label="Import" value={140} indicatorClassName="bg-success" />
        <Spinner className="size-5" />
      </Exhibit>
      <Exhibit name="AppIconThumb">
        <AppIconThumb src={APP_ICON} alt="Tidepool" isLive />
        <AppIconThumb src={APP_ICON} alt="Tidepool, not live" />
        <AppIconThumb src={APP_ICON} alt="Tidepool, not live" size="xs" className="size-6" />
        <AppIconThumb src={APP_ICON} alt="Tidepool, not live" className="size-12" />
        <AppIconThumb src="/nowhere.png" alt="An icon that can't be loaded" />
        <AppIconThumb src=" " alt="No icon" className="size-12" />
      </Exhibit>
    </>
  );
}

function Failures() {
  const [isRetrying, setIsRetrying] = useState(false);
  const retry = () => {
    setIsRetrying(true);
    setTimeout(() => setIsRetrying(false), 1500);
  };
  return (
    <Exhibit name="ErrorState, InlineError, Failure">
      <div className="grid w-full gap-4 sm:grid-cols-2">
        <ErrorState
          error={new Error('The service answered with status 503.')}
          onRetry={retry}
          retrying={isRetrying}
          action={
            <Button variant="ghost" size="sm">
              Open settings
            </Button>
          }
        />
        <ErrorState title="No connection" description="The computer is offline." dense />
      </div>
      <InlineError onRetry={retry} retrying={isRetrying} />
      <Failure error={new Error('The disk is full.')} what="Couldn't save the picture" />
    </Exhibit>
  );
}
