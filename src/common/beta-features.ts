/** Pages that only enrolled users may open: each with the key under which it stands in their account. */

export const BETA_FEATURES = {
  workflows: 'cofounder-workflows',
  agents: 'cofounder-agents',
  ugc: 'ugc',
} as const;

export type BetaFeature = (typeof BETA_FEATURES)[keyof typeof BETA_FEATURES];
