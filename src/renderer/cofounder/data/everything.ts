import type { QueryFilters } from '@tanstack/react-query';

/** All that the co-founder has told: another one has a history of its own. */
export const COFOUNDER_ANSWERS: QueryFilters = {
  predicate: ({ queryKey: [, path] }) => String(path).startsWith('/cofounder/'),
};
