/** The boards to which pins go. */

import { useMutation, useQueryClient } from '@tanstack/react-query';
import { Plus } from 'lucide-react';
import { useEffect, useState } from 'react';
import { socialAccountRoutes, socialSignInRoutes } from '#common/api/social.ts';
import type { PinterestBoard, SocialAccount } from '#common/social.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { reload } from '#renderer/data/api/hooks.ts';
import { Choice } from '#renderer/ui/choice.tsx';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Field } from '#renderer/ui/field.tsx';
import { LoadFailure } from '#renderer/ui/query-view.tsx';
import {
  FeedbackBanner,
  getErrorMessage,
  InlineError,
  LoadingState,
} from '#renderer/ui/states.tsx';
import {
  isPinterestReconnectError,
  reloadAccounts,
  usePinterestBoards,
  useSocialAccounts,
} from '../api/accounts.ts';
import { SocialMediaLink } from '../navigation/context.tsx';
import { platformHref } from '../navigation/paths.ts';

/** The account with this id, else the first on Pinterest. */
export function resolveActivePinterestAccountId(
  accountId: string | null | undefined,
  accounts: readonly SocialAccount[],
): string | undefined {
  const onPinterest = accounts.filter(({ platform }) => platform === 'pinterest');
  return (onPinterest.find(({ id }) => id === accountId) ?? onPinterest[0])?.id;
}

/** The boards of the account that is meant, with the way to read them again. */
function useBoardsOf(accountId: string | null | undefined) {
  const queryClient = useQueryClient();
  const accounts = useSocialAccounts();
  const activeId = resolveActivePinterestAccountId(accountId, accounts.data ?? []);
  const boards = usePinterestBoards(activeId);
  const needsReconnect = isPinterestReconnectError(boards.error);
  useEffect(() => {
    // The account's own flag shows it next.
    if (needsReconnect) void reload(queryClient, socialAccountRoutes.listAccounts);
  }, [needsReconnect, queryClient]);
  const retry = async () => {
    await reloadAccounts(queryClient);
    await boards.refetch();
  };
  return {
    accounts,
    activeId,
    boards,
    needsReconnect,
    retry,
    isLoading: boards.isLoading || accounts.isLoading,
  };
}

/** The board that the picker shows while none is chosen: whoever sends the pin names it. */
export function useDefaultBoardId(
  accountId: string | null | undefined,
  enabled: boolean,
): string | undefined {
  const accounts = useSocialAccounts(enabled);
  const activeId = resolveActivePinterestAccountId(accountId, accounts.data ?? []);
  return usePinterestBoards(activeId, enabled).data?.[0]?.id;
}

/** Blank names make no board. */
function useCreateBoard(accountId: string | undefined, onCreated: (board: PinterestBoard) => void) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: async (name: string) => {
      if (!accountId || !name.trim()) return;
      const description = 'Created with Orvanta';
      const board = await callApi(socialSignInRoutes.createBoard, {
        id: accountId,
        name: name.trim(),
        description,
      });
      await reload(queryClient, socialSignInRoutes.listBoards);
      onCreated(board);
    },
  });
}

type PinterestBoardPickerProps = {
  accountId?: string | undefined;
  value: string;
  onChange: (boardId: string) => void;
  defaultBoardId?: string | undefined;
  /** Offers to type an id where boards can't be read. */
  allowManual?: boolean;
  showCreate?: boolean;
};

export function PinterestBoardPicker({
  accountId,
  value,
  onChange,
  defaultBoardId,
  allowManual = false,
  showCreate = true,
}: PinterestBoardPickerProps) {
  const { accounts, activeId, boards, needsReconnect, retry, isLoading } = useBoardsOf(accountId);
  const [isExpanded, setIsExpanded] = useState(false);
  const isAccountGone = Boolean(accountId && activeId && activeId !== accountId);
  useEffect(() => {
    if (isAccountGone) onChange('');
  }, [isAccountGone, onChange]);
  if (isLoading) return <LoadingState size="sm" label="Loading your boards…" />;
  if (!activeId && accounts.error) return <LoadFailure query={accounts} what="your accounts" />;
  if (!activeId) return <p className="text-muted">Connect Pinterest in Accounts first.</p>;

  const createForm = showCreate && (
    <CreateBoardForm
      accountId={activeId}
      isExpanded={isExpanded || boards.data?.length === 0}
      onExpandedChange={setIsExpanded}
      onCreated={({ id }) => onChange(id)}
    />
  );
  if (boards.error) {
    return (
      <div className="grid gap-3">
        <FeedbackBanner tone="warning">
          {needsReconnect ? (
            <>
              <p>
                Your Pinterest connection needs to be refreshed. Reconnect once on the Account tab.
              </p>
              <p>After reconnecting, boards and create board will work again.</p>
            </>
          ) : (
            <>
              <p>{getErrorMessage(boards.error) ?? "Couldn't load boards."}</p>
              <p>
                This usually means your Pinterest connection expired. Reconnect, or create a board
                below.
              </p>
            </>
          )}
        </FeedbackBanner>
        <div className="flex gap-2">
          <Button size="sm" variant="outline" onClick={() => void retry()}>
            Retry
          </Button>
          <Button asChild size="sm" variant="ghost">
            <SocialMediaLink href={platformHref('pinterest')}>Reconnect Pinterest</SocialMediaLink>
          </Button>
        </div>
        {createForm}
        {allowManual && (
          <Input
            aria-label="Board id"
            placeholder="Board id (advanced)"
            className="font-mono"
            value={value || defaultBoardId || ''}
            onChange={({ target }) => onChange(target.value)}
          />
        )}
      </div>
    );
  }
  const options = (boards.data ?? []).map(({ id, name }) => ({ value: id, label: name }));
  return (
    <div className="grid gap-3">
      {options.length === 0 ? (
        <p className="text-muted">
          You don't have any boards yet. Create one to publish your first pin.
        </p>
      ) : (
        <Choice
          aria-label="Board"
          options={options}
          value={value || defaultBoardId || (options[0]?.value ?? '')}
          onChange={onChange}
        />
      )}
      {createForm}
    </div>
  );
}

type CreateBoardFormProps = {
  accountId: string;
  isExpanded: boolean;
  onExpandedChange: (isExpanded: boolean) => void;
  onCreated: (board: PinterestBoard) => void;
};

function CreateBoardForm({
  accountId,
  isExpanded,
  onExpandedChange,
  onCreated,
}: CreateBoardFormProps) {
  const [name, setName] = useState('');
  const create = useCreateBoard(accountId, (board) => {
    onCreated(board);
    setName('');
    onExpandedChange(false);
  });
  if (!isExpanded) {
    return (
      <Button
        size="sm"
        variant="ghost"
        className="justify-self-start"
        onClick={() => onExpandedChange(true)}
      >
        <Plus aria-hidden />
        Create new board
      </Button>
    );
  }
  return (
    <div className="grid gap-3">
      <BoardNameField {...{ name, setName, create }} label="New board name" />
      <div className="flex gap-2">
        <Button
          size="sm"
          variant="soft"
          disabled={!name.trim()}
          isBusy={create.isPending}
          onClick={() => create.mutate(name)}
        >
          {create.isPending ? 'Creating…' : 'Create board'}
        </Button>
        <Button
          size="sm"
          variant="ghost"
          onClick={() => {
            create.reset();
            onExpandedChange(false);
          }}
        >
          Cancel
        </Button>
      </div>
    </div>
  );
}

type BoardNameFieldProps = {
  label: string;
  name: string;
  setName: (name: string) => void;
  create: ReturnType<typeof useCreateBoard>;
};

function BoardNameField({ label, name, setName, create }: BoardNameFieldProps) {
  return (
    <>
      <Field label={label}>
        {(described) => (
          <Input
            {...described}
            placeholder="App screenshots"
            value={name}
            onChange={({ target }) => setName(target.value)}
            onKeyDown={(event) => {
              if (event.key !== 'Enter') return;
              event.preventDefault();
              if (!create.isPending) create.mutate(name);
            }}
          />
        )}
      </Field>
      <Failure error={create.error} otherwise="Failed to create board" />
    </>
  );
}

type PinterestBoardsPanelProps = {
  account: SocialAccount;
  onCreatePin?: ((accountId: string) => void) | undefined;
};

export function PinterestBoardsPanel({ account, onCreatePin }: PinterestBoardsPanelProps) {
  const { activeId, boards, needsReconnect, retry, isLoading } = useBoardsOf(account.id);
  const [name, setName] = useState('');
  const create = useCreateBoard(activeId, () => setName(''));
  return (
    <div className="grid gap-4">
      <div className="flex items-center justify-between gap-4">
        <p className="text-muted">
          Pins publish to a board. Create boards here or pick one when composing a pin.
        </p>
        {onCreatePin && (
          <Button size="sm" variant="soft" onClick={() => onCreatePin(account.id)}>
            Create pin
          </Button>
        )}
      </div>
      {isLoading ? (
        <LoadingState size="sm" label="Loading boards…" />
      ) : boards.error ? (
        <InlineError className="justify-start" onRetry={() => void retry()}>
          {needsReconnect
            ? 'Your Pinterest connection needs to be refreshed. Reconnect on the Account tab.'
            : (getErrorMessage(boards.error) ?? 'Failed to load boards.')}
        </InlineError>
      ) : boards.data?.length === 0 ? (
        <p className="text-muted">No boards yet. Create your first one below.</p>
      ) : (
        <ul className="divide-y divide-border">
          {boards.data?.map((board) => (
            <li key={board.id} className="py-2">
              <p className="font-medium">{board.name}</p>
              {board.description && (
                <p title={board.description} className="truncate text-label text-muted">
                  {board.description}
                </p>
              )}
            </li>
          ))}
        </ul>
      )}
      <div className="grid justify-items-start gap-3">
        <BoardNameField {...{ name, setName, create }} label="Create board" />
        <Button
          size="sm"
          variant="outline"
          disabled={!name.trim() || !activeId}
          isBusy={create.isPending}
          onClick={() => create.mutate(name)}
        >
          <Plus aria-hidden />
          Create
        </Button>
      </div>
    </div>
  );
}
