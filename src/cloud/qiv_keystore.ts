import deployed from "../../internal/cloudkeys.json" with { type: "json" };

/**
 * What each installation gets from the providers when it registers there. The file holds
 * placeholders until whoever installs the system fills it in. A provider without a key isn't
 * offered; the settings for S3 are only proposals for buckets that name none of their own.
 */
export const qiv_keystore: Partial<Record<string, string>> & typeof deployed = deployed;
