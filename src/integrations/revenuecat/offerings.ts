/** What customers are offered, and the experiments with it. */

import { moneyText } from '#common/figures.ts';
import { asArray, asRecord, fieldsOf, parseNumber, trimmedText } from '#common/loose-values.ts';
import { projectPath, rcFetch, readPages } from './client.ts';
import { embeddedPackages } from './plan-catalog.ts';

type RcOffering = {
  id: string;
  lookupKey: string | null;
  displayName: string | null;
  isCurrent: boolean;
  packageCount: number | null;
};

export async function listOfferings(credential: string, projectId: string): Promise<RcOffering[]> {
  const { items } = await readPages(credential, `${projectPath(projectId)}/offerings`, {
    params: { limit: 50, expand: 'items.package' },
  });
  return items.map((offering) => ({
    id: String(offering.id ?? ''),
    lookupKey: trimmedText(offering.lookup_key),
    displayName: trimmedText(offering.display_name),
    isCurrent: offering.is_current === true,
    packageCount: embeddedPackages(offering)?.length ?? null,
  }));
}

type RcExperiment = { id: string; name: string | null; status: string | null };

export async function listExperiments(
  credential: string,
  projectId: string,
  status?: string,
): Promise<RcExperiment[]> {
  const { items } = await readPages(credential, `${projectPath(projectId)}/experiments`, {
    params: { limit: 20, status },
    maxPages: 1,
  });
  return items.map((experiment) => ({
    id: String(experiment.id ?? ''),
    name: trimmedText(experiment.name),
    status: trimmedText(experiment.status ?? experiment.state),
  }));
}

type RcExperimentResults = {
  experimentId: string;
  status: string | null;
  /** The one that earned most. */
  leadingVariant: string | null;
  summary: string | null;
  raw: unknown;
};

export async function getExperimentResults(
  credential: string,
  projectId: string,
  experimentId: string,
): Promise<RcExperimentResults> {
  const path = `${projectPath(projectId)}/experiments/${encodeURIComponent(experimentId)}/results`;
  const raw = await rcFetch(credential, path);
  const variants = asArray(raw.variants ?? asRecord(raw.results)?.variants).map((variant) => {
    const { name, variant: label, id, ...figures } = fieldsOf(variant);
    const revenue = figures.revenue ?? figures.total_revenue ?? figures.revenue_per_customer;
    return { name: String(name ?? label ?? id ?? 'variant'), revenue: parseNumber(revenue) };
  });
  const parts = variants.map(({ name, revenue }) =>
    revenue === null ? name : `${name}: ${moneyText(revenue)}`,
  );
  const most = Math.max(...variants.map(({ revenue }) => revenue ?? Number.NEGATIVE_INFINITY));
  return {
    experimentId,
    status: trimmedText(raw.status ?? raw.state),
    leadingVariant: variants.find(({ revenue }) => revenue === most)?.name ?? null,
    summary: parts.join(' · ') || null,
    raw,
  };
}
