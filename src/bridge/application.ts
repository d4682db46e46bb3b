/** The application itself: its version, its updates, and the user's own analytics server. */

export type UpdateStatus =
  | { state: 'checking' }
  | { state: 'available'; version: string }
  | { state: 'not-available'; version: string }
  | { state: 'downloading'; percent: number }
  | { state: 'downloaded'; version: string }
  | { state: 'error'; message: string }
  /** This installation doesn't update itself. */
  | { state: 'unsupported'; version: string };

export type AnalyticsSourceConfig = {
  mode: 'cloud' | 'self-host';
  baseUrl: string | null;
  hasToken: boolean;
};

/** Where developers get the analytics SDK and read about it; empty where nothing is configured. */
export type AnalyticsSdkPlaces = {
  swiftRepository: string;
  mavenRepository: string;
  mavenGroup: string;
  documentation: string;
};

export type ApplicationRequests = {
  /** Sentences that the user must see, each handed over once: ask at start and on every `onNotice`. */
  takeNotices: () => Promise<string[]>;
  /** To the front, also when it is minimised. */
  showMainWindow: () => Promise<void>;
  getAppVersion: () => Promise<string>;
  checkForUpdates: () => Promise<UpdateStatus>;
  installUpdate: () => Promise<void>;
  getAnalyticsSdkPlaces: () => Promise<AnalyticsSdkPlaces>;
  getAnalyticsSource: () => Promise<AnalyticsSourceConfig>;
  analyticsSourceUpdate: (source: {
    mode: 'cloud' | 'self-host';
    baseUrl?: string;
    adminToken?: string;
  }) => Promise<AnalyticsSourceConfig>;
  analyticsSourceClear: () => Promise<AnalyticsSourceConfig>;
};
