/** Sets up an automation for one app and one account. */

import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import type { NewSocialAutomation } from '#common/social.ts';
import { ownTimeZone } from '#common/time-zones.ts';
import { useSession } from '#renderer/data/session.ts';
import { appTitle, useProductApps } from '#renderer/data/user-apps.ts';
import { Choice } from '#renderer/ui/choice.tsx';
import { Input, SegmentedControl, Switch } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Field } from '#renderer/ui/field.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { DialogAnswers } from '#renderer/ui/overlays/dialog-answers.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import {
  PinterestBoardPicker,
  useDefaultBoardId,
} from '../account-connection/pinterest-boards.tsx';
import { accountName, useSocialAccounts } from '../api/accounts.ts';
import { useCreateSocialAutomation } from './queries.ts';
import { SCHEDULE_PRESETS } from './schedules.ts';

const PLATFORMS = {
  pinterest: { label: 'Pinterest', name: 'Pinterest pins' },
  tiktok: { label: 'TikTok', name: 'TikTok slideshow' },
} as const;

type Platform = keyof typeof PLATFORMS;

/** The looks of a slideshow's pictures. */
const VIBES = [
  { value: 'study_desk', label: 'Study desk' },
  { value: 'coffee_shop', label: 'Coffee shop' },
  { value: 'lifestyle', label: 'Lifestyle' },
  { value: 'minimal', label: 'Minimal' },
] as const;

const FIRST_FORM = {
  platform: 'tiktok' as Platform,
  appId: '',
  accountId: '',
  name: '',
  schedule: 'mwf_9' as (typeof SCHEDULE_PRESETS)[number]['value'],
  vibe: 'study_desk' as (typeof VIBES)[number]['value'],
  boardId: '',
  link: '',
  draftMode: true,
  reviewMode: true,
};

type Form = typeof FIRST_FORM;

export function SlideshowAutomationDialog({ onClose }: { onClose: () => void }) {
  const { userId } = useSession();
  const apps = useProductApps(userId);
  const accounts = useSocialAccounts();
  const [form, setForm] = useState(FIRST_FORM);
  const change = (changes: Partial<Form>) => setForm((now) => ({ ...now, ...changes }));
  const app = apps.data?.find(({ id }) => id === form.appId) ?? apps.data?.[0];
  const offered = (accounts.data ?? []).filter(({ platform }) => platform === form.platform);
  const account = offered.find(({ id }) => id === form.accountId) ?? offered[0];
  const isPinterest = form.platform === 'pinterest';
  const defaultBoardId = useDefaultBoardId(account?.id, isPinterest);
  const create = useCreateSocialAutomation();
  // Another try is for the same automation.
  const [newId] = useState(() => crypto.randomUUID());
  const submit = useMutation({
    mutationFn: async () => {
      const { label, name } = PLATFORMS[form.platform];
      if (!app) throw new Error('Select an app first.');
      if (!account) throw new Error(`Connect and select a ${label} account first.`);
      await create.mutateAsync({
        id: newId,
        platform: form.platform,
        user_app_id: app.id,
        account_id: account.id,
        name: form.name.trim() || `${app.app_name || 'App'} ${name}`,
        schedule_crons: [
          ...(SCHEDULE_PRESETS.find(({ value }) => value === form.schedule)?.crons ?? []),
        ],
        timezone: ownTimeZone(),
        review_mode: form.reviewMode,
        draft_mode: form.draftMode,
        ...configsOf(form, defaultBoardId),
      });
    },
    onSuccess: onClose,
  });
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="max-h-[90vh] max-w-xl overflow-y-auto">
        <form
          className="grid gap-4"
          onSubmit={(event) => {
            event.preventDefault();
            if (!submit.isPending) submit.mutate();
          }}
        >
          <DialogHeader>
            <DialogTitle>New automation</DialogTitle>
            <DialogDescription>It writes posts about one of your apps by itself.</DialogDescription>
          </DialogHeader>
          <SegmentedControl
            aria-label="Platform"
            value={form.platform}
            onValueChange={(platform) => change({ platform })}
            options={[
              { value: 'tiktok', label: 'TikTok slideshows' },
              { value: 'pinterest', label: 'Pinterest pins' },
            ]}
          />
          <div className="grid items-start gap-4 sm:grid-cols-2">
            <Field label="App">
              {(described) => (
                <QueryView query={apps} failure="Couldn't load your apps" dense>
                  {(all) => (
                    <Choice
                      {...described}
                      options={all.map((one) => ({ value: one.id, label: appTitle(one) }))}
                      value={app?.id ?? ''}
                      onChange={(appId) => change({ appId })}
                    />
                  )}
                </QueryView>
              )}
            </Field>
            <Field label="Account">
              {(described) => (
                <QueryView query={accounts} failure="Couldn't load your accounts" dense>
                  {() =>
                    account ? (
                      <Choice
                        {...described}
                        options={offered.map((one) => ({ value: one.id, label: accountName(one) }))}
                        value={account.id}
                        onChange={(accountId) => change({ accountId, boardId: '' })}
                      />
                    ) : (
                      <p className="text-muted">
                        No {PLATFORMS[form.platform].label} account is connected.
                      </p>
                    )
                  }
                </QueryView>
              )}
            </Field>
            <Field label="Name">
              {(described) => (
                <Input
                  {...described}
                  placeholder={`${app?.app_name || 'App'} ${PLATFORMS[form.platform].name}`}
                  value={form.name}
                  onChange={({ target }) => change({ name: target.value })}
                />
              )}
            </Field>
            <Field label="Schedule">
              {(described) => (
                <Choice
                  {...described}
                  options={SCHEDULE_PRESETS}
                  value={form.schedule}
                  onChange={(schedule) => change({ schedule })}
                />
              )}
            </Field>
            {isPinterest ? (
              <>
                {accounts.data && (
                  <Field label="Board">
                    {() => (
                      <PinterestBoardPicker
                        accountId={account?.id}
                        value={form.boardId}
                        onChange={(boardId) => change({ boardId })}
                        allowManual
                      />
                    )}
                  </Field>
                )}
                <Field label="Link of the pins">
                  {(described) => (
                    <Input
                      {...described}
                      type="url"
                      placeholder="https://"
                      value={form.link}
                      onChange={({ target }) => change({ link: target.value })}
                    />
                  )}
                </Field>
              </>
            ) : (
              <Field label="Pictures">
                {(described) => (
                  <Choice
                    {...described}
                    options={VIBES}
                    value={form.vibe}
                    onChange={(vibe) => change({ vibe })}
                  />
                )}
              </Field>
            )}
          </div>
          <div className="flex flex-wrap gap-6">
            <Toggle
              label="Draft mode"
              checked={form.draftMode}
              onChange={(draftMode) => change({ draftMode })}
            />
            <Toggle
              label="Review before posting"
              checked={form.reviewMode}
              onChange={(reviewMode) => change({ reviewMode })}
            />
          </div>
          <Failure error={submit.error} otherwise="Failed to create automation" />
          <DialogAnswers isPending={submit.isPending}>Create automation</DialogAnswers>
        </form>
      </DialogContent>
    </Dialog>
  );
}

type Configs = Pick<NewSocialAutomation, 'content_config' | 'style_config' | 'publish_config'>;

function configsOf(form: Form, defaultBoardId: string | undefined): Configs {
  if (form.platform === 'tiktok') {
    return {
      content_config: { hookFamily: 'auto', tone: 'casual first-person TikTok slideshow' },
      style_config: { vibe: form.vibe },
      publish_config: { autoAddMusic: true, privacyLevel: 'SELF_ONLY' },
    };
  }
  const boardId = form.boardId.trim() || defaultBoardId;
  const link = form.link.trim();
  return {
    content_config: { tone: 'helpful, discovery-focused Pinterest copy' },
    style_config: {},
    publish_config: {
      ...(boardId && { boardId }),
      ...(link && { link }),
      autoCreateBoard: true,
    },
  };
}

type ToggleProps = { label: string; checked: boolean; onChange: (checked: boolean) => void };

function Toggle({ label, checked, onChange }: ToggleProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the switch is one
    <label className="flex items-center gap-2">
      <Switch size="sm" checked={checked} onCheckedChange={onChange} />
      {label}
    </label>
  );
}
