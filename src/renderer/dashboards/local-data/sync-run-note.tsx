import type { SyncRun } from '#bridge/sync.ts';
import { asRecord, parseNumber } from '#common/loose-values.ts';
import { PageMeta } from '#renderer/ui/layout/page.tsx';
import { formatDate } from '../formatters.ts';
