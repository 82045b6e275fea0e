/*
 * Describes the outside services and works out, from what the site has configured, whether each
 * one is live, answered by tests or off. The descriptions are fixed when the module loads. For a
 * state, the description is joined with the hub's config: the texts are tidied, a token address is
 * added where a secret is needed, the missing credentials are listed, and the mode follows from
 * all that. No state is kept between calls, so a changed hub shows at the next one. Reading the
 * site's settings file is a separate step that keeps only known services.
 */
import { CLOUD_SERVICES, type CloudServiceId, type ServiceSettings } from "@app/model/hub/accounts";
import type { HubState } from "@app/model/hub/hubState";
import { hubStore } from "@app/state/hubStore";
import { isPlainObject } from "@quorvel/core/plainObject";
import { serverBase } from "../server-sign-in/serverRequests";
import { fetchSiteSettings } from "../siteServer";

/** What an outside service is, and what a site has to set up before it works. */
export interface CloudService {
  readonly id: CloudServiceId;
  readonly label: string;
  readonly kind: "storage" | "design" | "signature";
  readonly credentials: readonly ServiceCredential[];
  /** For whoever sets it up. */
  readonly setup: readonly string[];
  /** What the session server has to do for it. */
  readonly serverNote?: string;
}

export interface ServiceCredential {
  /**
   * The name of the setting in the site's file and in ServiceState.values. Other code reads it by
   * this name, as signInWithOAuth does with clientId, so a rename has to reach there too.
   */
  readonly key: string;
  readonly label: string;
  /** Where the service tells it. */
  readonly where: string;
  /**
   * An optional credential never counts as missing, so it can't keep a service from going live.
   */
  readonly optional?: boolean;
}

/**
 * Shared by the services with a sign-in. Where it is unset, signInWithOAuth uses /oauth at the
 * application's origin.
 */
const REDIRECT: ServiceCredential = {
  key: "redirectUri",
  label: "Redirect address",
  where: "This app's address plus oauth, registered with the service exactly",
  optional: true,
};

const ENTRA_CLIENT: ServiceCredential = {
  key: "clientId",
  label: "Application (client) id",
  where: "Entra app registration of type Single-page application",
};

/**
 * The Record type demands an entry for every CloudServiceId, so a new id doesn't compile until it
 * is described here.
 */
const SERVICES: Readonly<Record<CloudServiceId, Omit<CloudService, "id">>> = {
  local: {
    label: "Folder on this computer",
    kind: "storage",
    credentials: [],
    setup: ["Works in Chromium-based browsers (folder access); other browsers get read-only folder import."],
  },
  sharepoint: {
    label: "SharePoint",
    kind: "storage",
    credentials: [
      { key: "tenantId", label: "Directory (tenant) id", where: "Microsoft Entra admin centre, Overview" },
      ENTRA_CLIENT,
      REDIRECT,
    ],
    setup: [
      "Delegated Graph permissions Sites.ReadWrite.All and Files.ReadWrite.All, admin consent granted",
      "The redirect address added under the app's Single-page application platform",
    ],
  },
  onedrive: {
    label: "OneDrive",
    kind: "storage",
    credentials: [
      { key: "tenantId", label: "Directory (tenant) id, or 'common'", where: "Microsoft Entra admin centre" },
      ENTRA_CLIENT,
      REDIRECT,
    ],
    setup: ["Delegated Graph permission Files.ReadWrite"],
  },
  box: {
    label: "Box",
    kind: "storage",
    credentials: [
      { key: "clientId", label: "Client id", where: "Box Developer Console, OAuth 2.0 app, Configuration" },
      REDIRECT,
    ],
    setup: ["App scopes: read and write all files", "This app's origin added to the CORS domains"],
    serverNote: serverNote("box"),
  },
  dropbox: {
    label: "Dropbox",
    kind: "storage",
    credentials: [{ key: "clientId", label: "App key", where: "Dropbox App Console" }, REDIRECT],
    setup: [
      "Permissions files.metadata.read, files.content.read, files.content.write",
      "The redirect address added under OAuth 2 Redirect URIs (PKCE needs no secret)",
    ],
  },
  egnyte: {
    label: "Egnyte",
    kind: "storage",
    credentials: [
      { key: "domain", label: "Egnyte domain", where: "The first part of the company's Egnyte address" },
      { key: "clientId", label: "API key", where: "Egnyte developer portal, registered app" },
      REDIRECT,
    ],
    setup: ["The app registered for the public API with the redirect address"],
  },
  procore: {
    label: "Procore",
    kind: "storage",
    credentials: [
      { key: "clientId", label: "Client id", where: "Procore Developer Portal app" },
      { key: "companyId", label: "Company id", where: "Procore company settings" },
      REDIRECT,
    ],
    setup: ["The app installed in the company's Procore App Management"],
    serverNote: serverNote("procore"),
  },
  autodesk: {
    label: "Autodesk (Revit)",
    kind: "design",
    credentials: [
      {
        key: "clientId",
        label: "Client id",
        where: "Autodesk Platform Services app of type Single-page application",
      },
      REDIRECT,
    ],
    setup: [
      "APIs enabled: Data Management and Model Derivative",
      "For ACC or BIM 360 projects, the client id added as a custom integration by the account admin",
    ],
  },
  docusign: {
    label: "DocuSign",
    kind: "signature",
    credentials: [
      { key: "clientId", label: "Integration key", where: "DocuSign Apps and Keys, an app set to public (PKCE)" },
      {
        key: "environment",
        label: "Environment: demo or production",
        where: "demo while testing, production after go-live review",
        optional: true,
      },
      REDIRECT,
    ],
    setup: ["This app's origin added under the app's CORS settings", "Go-live review passed before using production"],
  },
};

/**
 * Has to stay a function declaration, as does tokenPath: SERVICES calls it further up while the
 * module loads, when a const down here would not be set yet.
 */
function serverNote(id: "box" | "procore"): string {
  const name = id.toUpperCase();
  return (
    "Signing in needs the service's client secret, which the session server holds: it exchanges the code at " +
    `${tokenPath(id)}, with its settings ${name}_CLIENT_ID and ${name}_CLIENT_SECRET. ` +
    "Another server can do it where tokenEndpoint is set."
  );
}

/**
 * The one source of this path, so the note for whoever sets up the server and the address the
 * application calls can't drift apart.
 */
function tokenPath(id: "box" | "procore"): string {
  return `/api/oauth/token/${id}`;
}

/**
 * CLOUD_SERVICES sets the order; SERVICES only supplies the descriptions.
 */
export const serviceCatalogue: readonly CloudService[] = CLOUD_SERVICES.map((id) => ({ id, ...SERVICES[id] }));

/** "live" sends real requests after a real sign-in; "test" is answered inside the application. */
export type ServiceMode = "off" | "live" | "test";

export interface ServiceState {
  readonly spec: CloudService;
  /**
   * Follows from the settings and from whether test services are allowed; see modeOf.
   */
  readonly mode: ServiceMode;
  /** What the site has yet to set up. */
  readonly missing: readonly ServiceCredential[];
  /**
   * True exactly when the mode is "live", so a service answered by tests has false here.
   */
  readonly live: boolean;
  /** What the site has set up, by key. */
  readonly values: Readonly<Record<string, string>>;
}

/** Of all services, in the order of the catalogue. */
export function serviceStates(hub: Pick<HubState, "config" | "settings"> = hubStore.get()): readonly ServiceState[] {
  return serviceCatalogue.map((spec) => stateOf(spec, hub));
}

/**
 * Without a hub argument the store is read at each call, so the answer is a snapshot and doesn't
 * follow later changes.
 */
export function serviceState(
  id: CloudServiceId,
  hub: Pick<HubState, "config" | "settings"> = hubStore.get(),
): ServiceState {
  return stateOf({ id, ...SERVICES[id] }, hub);
}

function stateOf(spec: CloudService, { config, settings }: Pick<HubState, "config" | "settings">): ServiceState {
  // The mode is taken out first, or it would land among the values as if it were a credential. A
  // service the site doesn't mention counts as one with no settings.
  const { mode: asked, ...texts } = config[spec.id] ?? {};
  // Keeps only texts with something in them, trimmed: { clientId: " key ", companyId: 5, domain: "
  // " } leaves just clientId with "key".
  const set = Object.entries(texts).flatMap(([key, value]) => {
    const text = typeof value === "string" ? value.trim() : "";
    return text ? [[key, text] as const] : [];
  });
  // The order matters: the site's own texts come last, so a tokenEndpoint it sets replaces the
  // session server's.
  const values = { ...tokenEndpoint(spec.id, settings.sessionServer), ...Object.fromEntries(set) };
  // Being present is enough here, because blank texts were dropped above. DocuSign with only a
  // clientId misses nothing, as its other two credentials are optional.
  const missing = spec.credentials.filter(({ key, optional }) => !optional && !Object.hasOwn(values, key));
  const mode = modeOf(spec.id, asked, missing.length > 0, settings.testServices);
  return { spec, mode, missing, live: mode === "live", values };
}

function tokenEndpoint(id: CloudServiceId, sessionServer: string): Readonly<Record<string, string>> {
  // These two need a client secret to exchange a code, and a secret can't be kept in a browser.
  // For the others no token address is added.
  if (id !== "box" && id !== "procore") return {};
  return { tokenEndpoint: `${serverBase(sessionServer)}${tokenPath(id)}` };
}

/**
 * An absent or unknown mode means live once nothing is missing. Dropbox without a clientId is
 * "test" where test services are allowed and "off" where they aren't; with one it is "live".
 */
function modeOf(id: CloudServiceId, asked: unknown, isIncomplete: boolean, hasTests: boolean): ServiceMode {
  if (id === "local") return asked === "off" ? "off" : "live";
  const isLive = asked === "live" || (asked !== "off" && asked !== "test" && !isIncomplete);
  // Asking for "live" doesn't help while a credential is missing: the service then falls through
  // to tests or off.
  if (isLive && !isIncomplete) return "live";
  return asked !== "off" && hasTests ? "test" : "off";
}

/** What the site has set up, from a file of its own beside the application. */
export async function fetchServiceSettings(): Promise<ServiceSettings> {
  const settings = await fetchSiteSettings();
  return Object.fromEntries(
    CLOUD_SERVICES.flatMap((id) => {
      // Looks at own members only, so an id can't pick up something inherited from the prototype.
      const values = Object.hasOwn(settings, id) ? settings[id] : null;
      // An entry that isn't an object, such as 5, is left out, and the other services still come
      // through.
      return isPlainObject(values) ? [[id, values]] : [];
    }),
  );
}
