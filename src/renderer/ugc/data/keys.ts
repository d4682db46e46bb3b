/**
 * Where the answers lie in the query cache. A change of the mode drops all three families, and what
 * happens on this machine refreshes the first.
 */

export const ugcModeKey = ['ugc', 'mode'] as const;

export const ugcKeys = {
  all: ['ugc'],
  personas: ['ugc', 'personas'],
  allClips: ['ugc', 'clips'],
  clips: (personaId: string | null) => ['ugc', 'clips', personaId],
  jobs: (personaId: string | null) => ['ugc', 'jobs', personaId],
} as const;

export const studioKeys = {
  all: ['ugc-studio'],
  files: ['ugc-studio', 'files'],
  file: (fileId: string) => ['ugc-studio', 'file', fileId],
  run: (runId: string) => ['ugc-studio', 'run', runId],
  quote: (fileId: string) => ['ugc-studio', 'quote', fileId],
  templates: ['ugc-studio', 'templates'],
  apps: ['ugc-studio', 'apps'],
  screenshots: (appId: string | null) => ['ugc-studio', 'screenshots', appId],
  models: ['ugc-studio', 'models'],
  checklist: ['ugc-studio', 'checklist'],
} as const;

export const ugcLocalKeys = {
  all: ['ugc-local'],
  status: ['ugc-local', 'status'],
  voices: ['ugc-local', 'voices'],
  library: ['ugc-local', 'library'],
} as const;
