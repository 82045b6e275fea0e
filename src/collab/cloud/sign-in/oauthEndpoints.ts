/*
 * Gives, for each service, the addresses and the scope that its OAuth sign-in needs. Most of it is
 * fixed; the site's values fill in the tenant, the company domain, the DocuSign environment or
 * another token address. signInWithOAuth sends the person to the first address and exchanges the
 * code at the second.
 */
import type { CloudServiceId } from "@app/model/hub/accounts";
import { pathSegment } from "../../pathSegment";
import { docuSignAddress, egnyteAddress } from "../serviceAddresses";

/** Where people sign in to a service, and where the application then gets its tokens. */
export interface OAuthEndpoints {
  readonly authorise: string;
  readonly token: string;
  readonly scope: string;
  /** More for the query of `authorise`. */
  readonly extra?: Readonly<Record<string, string>>;
}

/** What the site has set up for the service. */
export type ServiceValues = Readonly<Record<string, string>>;

/** Null for a service that nobody signs in to. */
export function oauthEndpoints(service: CloudServiceId, values: ServiceValues): OAuthEndpoints | null {
  // There is no default on purpose: under strict null checks, a new service id without a case
  // fails to compile.
  switch (service) {
    case "sharepoint":
      // Microsoft hands out a refresh token only where offline_access is asked for.
      return microsoft(values, "offline_access Sites.ReadWrite.All Files.ReadWrite.All");
    case "onedrive":
      return microsoft(values, "offline_access Files.ReadWrite");
    case "box":
      // The token address from the values comes first, since the exchange needs a secret that only
      // a server can hold.
      return {
        authorise: "https://account.box.com/api/oauth2/authorize",
        token: values.tokenEndpoint ?? "https://api.box.com/oauth2/token",
        scope: "root_readwrite",
      };
    case "dropbox":
      // Without the "offline" in extra, Dropbox gives a short-lived token and none to renew it
      // with.
      return {
        authorise: "https://www.dropbox.com/oauth2/authorize",
        token: "https://api.dropboxapi.com/oauth2/token",
        scope: "files.metadata.read files.content.read files.content.write",
        extra: { token_access_type: "offline" },
      };
    case "egnyte": {
      // One address serves both steps, on the company's own host.
      const address = `${egnyteAddress(values.domain ?? "")}/puboauth/token`;
      return { authorise: address, token: address, scope: "Egnyte.filesystem" };
    }
    case "procore":
      return {
        authorise: "https://login.procore.com/oauth/authorize",
        token: values.tokenEndpoint ?? "https://login.procore.com/oauth/token",
        scope: "",
      };
    case "autodesk": {
      const address = "https://developer.api.autodesk.com/authentication/v2";
      const scope = "data:read data:write data:create viewables:read";
      return { authorise: `${address}/authorize`, token: `${address}/token`, scope };
    }
    case "docusign": {
      // The codes of one environment are of no use in the other, so both addresses come from the
      // same host.
      const address = `${docuSignAddress(values.environment)}/oauth`;
      return { authorise: `${address}/auth`, token: `${address}/token`, scope: "signature" };
    }
    case "local":
      return null;
  }
}

/**
 * The default applies only where tenantId is undefined; "common" isn't tied to one organisation's
 * directory.
 */
function microsoft({ tenantId = "common" }: ServiceValues, scope: string): OAuthEndpoints {
  const address = `https://login.microsoftonline.com/${pathSegment(tenantId)}/oauth2/v2.0`;
  return { authorise: `${address}/authorize`, token: `${address}/token`, scope };
}
