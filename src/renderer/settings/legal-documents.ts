/** The two documents that the application carries, and where the web site has them. */

export type LegalDocumentId = 'terms' | 'privacy';

/** Titles are unique within a document, texts within their section. */
export type LegalSection = {
  title: string;
  paragraphs: readonly string[];
  bullets?: readonly string[];
  afterBullets?: readonly string[];
};

type LegalDocument = {
  id: LegalDocumentId;
  title: string;
  description: string;
  lastUpdated: string;
  contactEmail: string;
  sections: readonly LegalSection[];
};

export const CONTACT_EMAIL = 'support@orvanta.com';

export const LEGAL_URLS: Readonly<Record<LegalDocumentId, string>> = {
  terms: 'https://orvanta.com/terms',
  privacy: 'https://orvanta.com/privacy',
};

export const LEGAL_DOCUMENTS: Readonly<Record<LegalDocumentId, LegalDocument>> = {
  terms: {
    id: 'terms',
    title: 'Terms of Service',
    description: 'The rules for using Orvanta and Orvanta Desktop.',
    lastUpdated: 'December 30, 2026',
    contactEmail: CONTACT_EMAIL,
    sections: [
      {
        title: 'Who these terms are for',
        paragraphs: [
          'These terms apply to everyone who uses Orvanta: the desktop application, the web application and the services behind them. By using any of them you agree to these terms.',
          'If you use Orvanta for a company, you confirm that you may agree to these terms on its behalf.',
        ],
      },
      {
        title: 'Your account',
        paragraphs: [
          'You sign in with an account of Google, GitHub or Apple. You are responsible for what happens under your account, and for the people whom you invite to your workspace and the rights that you give them.',
        ],
      },
      {
        title: 'Accounts that you connect',
        paragraphs: [
          'You may connect accounts of other services, such as app stores, ad networks and revenue services. Connect only accounts that you are entitled to use, and follow the terms of those services.',
          'Orvanta reads from these accounts on your behalf. It changes something in them only when you ask for it or approve it.',
        ],
      },
      {
        title: 'What is not allowed',
        paragraphs: ['You may not use Orvanta to:'],
        bullets: [
          'break the law or the rights of others;',
          'reach data or accounts that are not yours to use;',
          'disturb or overload the services, or get around their limits;',
          'resell the services without a written agreement.',
        ],
      },
      {
        title: 'Suggestions of the co-founder',
        paragraphs: [
          'The co-founder and other assistants use language models. What they say can be wrong or incomplete: check it before you rely on it. Decisions about your business stay yours.',
        ],
      },
      {
        title: 'Your content',
        paragraphs: [
          'What you enter, import or create with Orvanta belongs to you. You allow us to process it as far as the services need it to work for you.',
        ],
      },
      {
        title: 'Paid plans',
        paragraphs: [
          'Prices and what a plan includes are shown before you buy. A plan renews until you cancel it; a cancelled plan stays usable until the end of the period that was paid for.',
        ],
      },
      {
        title: 'Availability and liability',
        paragraphs: [
          'We work to keep the services available and their figures correct, but cannot promise that they are always either. Figures come from other services, which correct them later.',
          'As far as the law allows, we are not liable for indirect damage or lost profit, and our liability is limited to what you paid in the twelve months before the damage.',
        ],
      },
      {
        title: 'Ending and changes',
        paragraphs: [
          'You may stop using Orvanta at any time. We may suspend an account that breaks these terms.',
          'When these terms change, we say so in the application before the change takes effect. Whoever goes on using Orvanta after that agrees to the new terms.',
        ],
      },
    ],
  },
  privacy: {
    id: 'privacy',
    title: 'Privacy Policy',
    description: 'What Orvanta does with your data, and what stays on your machine.',
    lastUpdated: 'December 30, 2026',
    contactEmail: CONTACT_EMAIL,
    sections: [
      {
        title: 'What stays on your machine',
        paragraphs: ['Orvanta Desktop keeps these on your computer:'],
        bullets: [
          'store, revenue and ad figures that you sync locally;',
          'keys and passwords of connected services, in the keychain of your system;',
          'chats with models that run on your machine;',
          'the data of the co-founder while it runs locally.',
        ],
        afterBullets: [
          'Routing in the settings shows, for each source, whether its data come to your machine or to our servers.',
        ],
      },
      {
        title: 'What our servers keep',
        paragraphs: ['For your account we store:'],
        bullets: [
          'your name and email address, as the service you sign in with gives them to us;',
          'the apps in your list, with their store listings;',
          'your workspaces and their members;',
          'reports that you save, and data of sources that you route to the cloud.',
        ],
      },
      {
        title: 'What we use it for',
        paragraphs: [
          'We use your data to run the services for you, to keep them secure, and to answer you when you write to us. We do not sell it, and we do not use it for advertising.',
        ],
      },
      {
        title: 'Who else receives data',
        paragraphs: [
          'Data go to other services only where a feature needs it: to the stores and networks that you connected, and to the provider of the language model that you chose when you ask the co-founder something.',
        ],
      },
      {
        title: 'How long we keep it',
        paragraphs: [
          'We keep account data for as long as the account exists. After you delete it, we remove the data within 30 days, except what the law obliges us to keep.',
          'Data on your machine stay there until you remove them.',
        ],
      },
      {
        title: 'Your rights',
        paragraphs: [
          'You may ask what we store about you, have it corrected, exported or deleted, and object to its use. Write to us at the address below; we answer within 30 days.',
        ],
      },
    ],
  },
};

export const getLegalDocument = (id: string | null): LegalDocument | null =>
  id !== null && Object.hasOwn(LEGAL_DOCUMENTS, id) ? LEGAL_DOCUMENTS[id as LegalDocumentId] : null;
