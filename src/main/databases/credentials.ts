/** The accounts that syncs and the connector use, each member present once its provider was saved. */
export type ConnectorCredentials = {
  appStoreConnect?: {
    issuerId: string;
    keyId: string;
    privateKey: string;
    vendorNumber?: string;
  };
  googlePlay?: {
    serviceAccountJson: string;
    clientEmail?: string;
    projectId?: string;
    reportsBucket?: string;
  };
  /** The empty text once every key was removed. */
  revenueCat?: { apiKey: string };
  appleSearchAds?: {
    clientId: string;
    teamId: string;
    keyId: string;
    orgId: string;
    privateKey: string;
  };
  updatedAt?: string;
};
