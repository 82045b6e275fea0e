/** Where the outside services answer. */

export const GRAPH_API = "https://graph.microsoft.com/v1.0";
export const BOX_API = "https://api.box.com/2.0";
export const BOX_UPLOAD = "https://upload.box.com/api/2.0";
export const DROPBOX_API = "https://api.dropboxapi.com/2";
export const DROPBOX_CONTENT = "https://content.dropboxapi.com/2";
export const PROCORE_API = "https://api.procore.com/rest/v1.0";
export const AUTODESK_API = "https://developer.api.autodesk.com";
/**
 * Only a path, because the host differs by company and comes from egnyteAddress.
 */
export const EGNYTE_API_PATH = "/pubapi/v1";

/** `domain` is the first part of the company's address, or all of it. */
export function egnyteAddress(domain: string): string {
  // Takes "North-1" as well as the full address with https and a closing slash, and gives the host
  // north-1 for both. Any other host or a longer path doesn't match, so the name stays undefined
  // and the next line throws.
  const [, name] = /^(?:https:\/\/)?([a-z0-9-]+)(?:\.egnyte\.com)?\/?$/i.exec(domain) ?? [];
  if (!name) throw new Error("The Egnyte domain in this site's settings is not one.");
  return `https://${name.toLowerCase()}.egnyte.com`;
}

export function docuSignAddress(environment: string | undefined): string {
  // Only the exact word "production" leads to the live host; undefined or "Production" gives the
  // demo one.
  return environment === "production" ? "https://account.docusign.com" : "https://account-d.docusign.com";
}
