import { resolveProviderId } from '#common/action-types.ts';
import { getProvider } from '#common/integrations.ts';
import { providerLabel } from '#common/providers.ts';
import { useCofounderIntegrations } from '../integrations/client.ts';
import { CofounderLink, cofounderPath } from '../navigation.tsx';
import { StopWrap } from './review-controls.tsx';

/** What the owner has to connect before a proposal of this type can be carried out. */
export function MissingConnection({ type }: { type: string }) {
  const { rows, byProvider } = useCofounderIntegrations();
  const provider = resolveProviderId({ type });
  if (!rows || !provider || !getProvider(provider) || byProvider.get(provider)?.enabled)
    return null;
  const name = providerLabel(provider);
  return (
    <StopWrap stopPropagation className="relative text-label text-warning">
      {name} isn't connected yet.{' '}
      <CofounderLink
        href={cofounderPath({ section: 'integration-detail', provider })}
        className="text-info hover:underline"
      >
        Connect {name}
      </CofounderLink>
    </StopWrap>
  );
}
