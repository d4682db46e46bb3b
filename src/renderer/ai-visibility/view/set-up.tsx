/** What stands in the dashboard's place until there are intents. */

import { ListPlus, Sparkles } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '#renderer/ui/controls.tsx';
import type { Icon } from '#renderer/ui/icon.ts';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { EmptyState as EmptyPanel } from '#renderer/ui/states.tsx';
import { scanCosts } from '../scan-costs.ts';

type Variant = 'no-data-yet' | 'no-intents';

const COPY: Readonly<Record<Variant, { icon: Icon; title: string; body: string; action: string }>> =
  {
    'no-data-yet': {
      icon: Sparkles,
      title: 'See how AI assistants recommend you',
      body: 'Every week ChatGPT, Claude, Gemini and Perplexity get the questions of people who look for an app like yours. You see whom they recommend, on which sources, and what to do about it.',
      action: 'Set up AI visibility',
    },
    'no-intents': {
      icon: ListPlus,
      title: 'No intent is tracked',
      body: 'An intent is something that people want an app for. Add one with its prompts, and the next scan asks the assistants.',
      action: 'Add intent',
    },
  };

type EmptyStateProps = {
  variant: Variant;
  appName: string;
  isPending?: boolean;
  /** The set-up runs in the background. */
  isQueued?: boolean;
  errorMessage?: string | null;
  /** Beside the button. */
  errorAction?: ReactNode;
  /** Given where the set-up can't do without an account that the owner hasn't connected yet. */
  onConnect?: (() => void) | undefined;
  onPrimary: () => void;
};

export function EmptyState(props: EmptyStateProps) {
  const { variant, appName, isPending = false, isQueued = false, errorMessage } = props;
  const { icon, title, body, action } = COPY[variant];
  return (
    <EmptyPanel
      tone="plain"
      icon={icon}
      title={`${title}: ${appName}`}
      description={
        isQueued
          ? "Bootstrap is running in the background — generating intents and prompts. This page will update automatically when they're ready."
          : body
      }
      errorMessage={isQueued ? null : errorMessage}
      footer={
        isQueued ? (
          <span className="flex items-center gap-2">
            <Spinner /> Setting up in the background…
          </span>
        ) : (
          variant === 'no-data-yet' && (
            <span className="block max-w-md text-balance">{scanCosts()}</span>
          )
        )
      }
      action={
        !isQueued &&
        (props.onConnect ? (
          <Button onClick={props.onConnect}>Connect DataForSEO</Button>
        ) : (
          <>
            <Button disabled={isPending} onClick={() => props.onPrimary()}>
              {isPending ? (
                <>
                  <Spinner /> Working…
                </>
              ) : (
                action
              )}
            </Button>
            {errorMessage && props.errorAction}
          </>
        ))
      }
      className="m-auto py-16"
    />
  );
}
