/** What each provider's key consists of, and what the form can refuse before it is sent. */

import type { ConnectionFormState } from '#bridge/connections.ts';
import { parseRecord } from '#common/parse-record.ts';
import type { ServicePage } from './service-page.tsx';

export type CredentialFieldName =
  'issuerId' | 'keyId' | 'vendorNumber' | 'reportsBucket' | 'clientId' | 'teamId' | 'orgId';

type CredentialField = {
  name: CredentialFieldName;
  label: string;
  /** Where it stands. */
  hint?: string;
  placeholder?: string;
  page?: ServicePage;
};

export type TypedCredentials = Partial<Record<CredentialFieldName, string>> & {
  /** Empty keeps the saved one. */
  secret: string;
};

export type CredentialForm = {
  /** How one comes by a key, and what it must be allowed to do. */
  advice: string;
  page: ServicePage;
  fields: readonly CredentialField[];
  secret: {
    label: string;
    hint: string;
    placeholder: string;
    /** The kinds of files in which services hand it out. */
    files?: string;
  };
  /** Why this can't be saved, or null. */
  refuse?: (typed: TypedCredentials, saved: ConnectionFormState) => string | null;
  /** Without these a key is saved but of no use. */
  needed?: readonly CredentialFieldName[];
  /** What is said of a saved key, in place of the usual. */
  saved?: string;
};

const KEY_FILE = '-----BEGIN PRIVATE KEY-----';

export const CREDENTIAL_FORMS: Readonly<Record<string, CredentialForm>> = {
  app_store_connect: {
    advice:
      'Make a team key under Users and Access → Integrations. It needs the Admin role: only with it does Apple start the analytics reports.',
    page: {
      name: 'App Store Connect',
      address: 'https://appstoreconnect.apple.com/access/integrations/api',
    },
    fields: [
      { name: 'issuerId', label: 'Issuer ID', hint: 'Above the list of team keys.' },
      {
        name: 'keyId',
        label: 'Key ID',
        hint: 'In the row of the key, and in the name of its file.',
      },
      {
        name: 'vendorNumber',
        label: 'Vendor number',
        hint: 'At the top of Payments and Financial Reports. Sales reports need it.',
        page: {
          name: 'the reports',
          address: 'https://appstoreconnect.apple.com/itc/payments_and_financial_reports',
        },
      },
    ],
    secret: {
      label: 'Private key',
      hint: 'The .p8 file, which Apple hands out once. Drop it here, or paste what is in it.',
      placeholder: KEY_FILE,
      files: '.p8',
    },
    needed: ['issuerId', 'keyId', 'vendorNumber'],
  },
  google_play: {
    advice:
      'Make a service account in Google Cloud and a JSON key for it. Then invite its email address in Play Console under Users and permissions, to view app information, reply to reviews and manage the store presence.',
    page: {
      name: 'Google Cloud',
      address: 'https://console.cloud.google.com/iam-admin/serviceaccounts',
    },
    fields: [
      {
        name: 'reportsBucket',
        label: 'Reports bucket',
        hint: 'The Cloud Storage URI under Download reports → Statistics.',
        placeholder: 'pubsite_prod_…',
        page: { name: 'Play Console', address: 'https://play.google.com/console/developers' },
      },
    ],
    secret: {
      label: 'Service account JSON',
      hint: 'The whole JSON file of the key. Drop it here, or paste what is in it.',
      placeholder: '{ "type": "service_account", … }',
      files: '.json,application/json',
    },
    refuse: ({ secret }) => {
      if (!secret) return null;
      const account = parseRecord(secret);
      if (!account) return 'Paste the full service account JSON file from Google Cloud.';
      return account.client_email && account.private_key
        ? null
        : 'JSON must include client_email and private_key.';
    },
    needed: ['reportsBucket'],
  },
  apple_search_ads: {
    advice:
      'Invite a user with the role API Account Manager. Signed in as that user, save a public key under Account Settings → API: the IDs then stand above it.',
    page: { name: 'Apple Ads', address: 'https://app-ads.apple.com' },
    fields: [
      { name: 'clientId', label: 'Client ID', placeholder: 'SEARCHADS.…' },
      { name: 'keyId', label: 'Key ID' },
      {
        name: 'teamId',
        label: 'Team ID',
        hint: 'The client ID when left empty.',
        placeholder: 'SEARCHADS.…',
      },
      { name: 'orgId', label: 'Org ID', hint: 'Looked up with the key when left empty.' },
    ],
    secret: {
      label: 'Private key',
      hint: 'The .pem file that belongs to the public key. Drop it here, or paste what is in it.',
      placeholder: KEY_FILE,
      files: '.pem,.p8,.key',
    },
    refuse: ({ clientId, keyId, secret }, { hasSecret }) =>
      clientId && keyId && (secret || hasSecret)
        ? null
        : 'Client ID, Key ID, and private key are required.',
  },
  superwall: {
    advice: 'Make a key for your organization under Settings → API Keys.',
    page: { name: 'Superwall', address: 'https://superwall.com/dashboard' },
    fields: [],
    secret: {
      label: 'API key',
      hint: 'It is checked before it is saved.',
      placeholder: 'sk_…',
    },
    refuse: ({ secret }, { hasSecret }) => (secret || hasSecret ? null : 'Paste an API key.'),
    saved: 'Saved. The co-founder can read what your paywalls earn.',
  },
};

/** Apple names the file of a key after the key. */
export const keyIdOf = (fileName: string): string | undefined =>
  /^AuthKey_(\w+)\.p8$/.exec(fileName)?.[1];
