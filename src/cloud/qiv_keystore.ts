import deployed from "../../internal/cloudkeys.json" with { type: "json" };

/**
 * The keys that an installation gets when it registers with the providers. The file contains
 * placeholders until they are filled in. A provider without a key isn't offered. The settings for
 * S3 are only defaults for buckets without their own.
 */
export const qiv_keystore: Partial<Record<string, string>> & typeof deployed = deployed;
