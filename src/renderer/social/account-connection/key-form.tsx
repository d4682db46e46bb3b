/** Takes the keys that the owner has made at a platform. */

import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import type { InputOf } from '#common/api/route.ts';
import { socialAccountRoutes } from '#common/api/social.ts';
import { type OwnKeyPlatform, SOCIAL_KEY_FIELDS } from '#common/social-credentials.ts';
import { socialPlatformName } from '#common/social-platforms.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { TextField } from '#renderer/ui/field.tsx';
import { reloadAccounts } from '../api/accounts.ts';
import { SocialMediaLink } from '../navigation/context.tsx';

const SOURCES: Readonly<Record<OwnKeyPlatform, { address: string; steps: string }>> = {
  twitter: {
    address: 'https://developer.x.com/en/portal/dashboard',
    steps:
      'Make an app with the permission "Read and write" there, then copy its keys. X charges that app for what it posts.',
  },
  linkedin: {
    address: 'https://www.linkedin.com/developers/tools/oauth',
    steps:
      'Make a token with the scopes openid, profile and w_member_social there. It lasts for two months.',
  },
};

type KeyFormProps = {
  platform: OwnKeyPlatform;
  onConnected: () => void | Promise<void>;
  onCancel?: (() => void) | undefined;
};

export function KeyForm({ platform, onConnected, onCancel }: KeyFormProps) {
  const fields: readonly { name: string; label: string }[] = SOCIAL_KEY_FIELDS[platform];
  const queryClient = useQueryClient();
  const [values, setValues] = useState<Record<string, string>>({});
  const isComplete = fields.every(({ name }) => values[name]?.trim());
  const connect = useMutation({
    mutationFn: async () => {
      await callApi(socialAccountRoutes.connectAccount, {
        platform,
        credentials: values,
      } as InputOf<typeof socialAccountRoutes.connectAccount>);
      await reloadAccounts(queryClient);
      await onConnected();
    },
  });
  const { address, steps } = SOURCES[platform];
  const name = socialPlatformName(platform);
  return (
    <form
      className="grid gap-4"
      onSubmit={(event) => {
        event.preventDefault();
        if (isComplete && !connect.isPending) connect.mutate();
      }}
    >
      <p className="max-w-prose text-muted">
        Orvanta posts with keys of your own from{' '}
        <SocialMediaLink href={address} className="text-info hover:underline">
          {name}'s developer pages
        </SocialMediaLink>
        . {steps}
      </p>
      <div className="grid gap-4 sm:grid-cols-2">
        {fields.map(({ name: field, label }) => (
          <TextField
            key={field}
            label={label}
            type="password"
            autoComplete="off"
            spellCheck={false}
            value={values[field]}
            onChange={(text) => setValues((now) => ({ ...now, [field]: text }))}
          />
        ))}
      </div>
      <Failure error={connect.error} otherwise="Couldn't start the connection" />
      <div className="flex gap-2">
        <Button type="submit" disabled={!isComplete} isBusy={connect.isPending}>
          Connect {name}
        </Button>
        {onCancel && (
          <Button variant="ghost" onClick={onCancel}>
            Cancel
          </Button>
        )}
      </div>
    </form>
  );
}
