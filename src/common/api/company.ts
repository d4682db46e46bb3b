/** What the owner says about the company and its apps, and what agents are told of it. */

import type {
  AppField,
  AppProfile,
  CompanyField,
  CompanyProfile,
  FieldValues,
  ProfileField,
} from '../company-profile.ts';
import { coreRoute } from './route.ts';

export type ExtractedField = { field: ProfileField; scope: 'company' | 'app' };

/** What came of reading the fields out of the owner's own text. */
export type ProfileExtraction = {
  status: 'ok' | 'skipped';
  /** Why nothing was read. */
  reason?: string;
  /** Were empty, and are drafts now. */
  filled: ExtractedField[];
  /** Say something else; the owner decides. */
  proposed: ExtractedField[];
  unchanged: number;
  lowConfidence: number;
  rewordsDropped: number;
};

type Profiles = {
  company: CompanyProfile | null;
  /** Most recently changed first. */
  appProfiles: AppProfile[];
  isEmpty: boolean;
  /** Something in them is a draft. */
  needsReview: boolean;
};

type CompanyChanges = Partial<FieldValues<CompanyField>>;
type AppChanges = Partial<FieldValues<AppField>>;

type ContextPreview = {
  appId: string;
  /** As it stands in every prompt about the app. */
  rendered: string;
  estimatedTokens: number;
  profileTokens: number;
  libraryTokens: number;
  alwaysInjectPaths: string[];
  isEmpty: boolean;
};

export const companyRoutes = {
  getCompanyProfile: coreRoute<object, Profiles>()('GET', '/cofounder/company'),
  /** Fields that are left out stay as they are. */
  updateCompanyProfile: coreRoute<CompanyChanges, { company: CompanyProfile }>()(
    'PUT',
    '/cofounder/company',
  ),
  confirmCompanyProfile: coreRoute<{ appIds: string[] }, { confirmed: true; appIds: string[] }>()(
    'POST',
    '/cofounder/company/confirm',
  ),
  extractCompanyProfile: coreRoute<{ appId: string | null }, ProfileExtraction>()(
    'POST',
    '/cofounder/company/extract',
  ),
  previewCompanyContext: coreRoute<{ appId: string }, ContextPreview>()(
    'GET',
    '/cofounder/company/preview',
  ),
  updateAppProfile: coreRoute<AppChanges & { appId: string }, { appProfile: AppProfile }>()(
    'PUT',
    '/cofounder/company/apps/:appId',
  ),
};
