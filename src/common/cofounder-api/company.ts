/** What the owner says about the company and its apps, and what agents are told of it. */

import type {
  AppField,
  AppProfile,
  CompanyField,
  CompanyProfile,
  FieldValues,
  ProfileField,
} from '../company-profile.ts';
import { route } from './route.ts';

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
  getCompanyProfile: route<object, Profiles>('GET', '/company'),
  /** Fields that are left out stay as they are. */
  updateCompanyProfile: route<CompanyChanges, { company: CompanyProfile }>('PUT', '/company'),
  confirmCompanyProfile: route<{ appIds: string[] }, { confirmed: true; appIds: string[] }>(
    'POST',
    '/company/confirm',
  ),
  extractCompanyProfile: route<{ appId: string | null }, ProfileExtraction>(
    'POST',
    '/company/extract',
  ),
  previewCompanyContext: route<{ appId: string }, ContextPreview>('GET', '/company/preview'),
  updateAppProfile: route<AppChanges & { appId: string }, { appProfile: AppProfile }>(
    'PUT',
    '/company/apps/:appId',
  ),
};
