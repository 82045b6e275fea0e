import { isPlainObject } from "@quorvel/core/plainObject";

/** An account of an outside service that the person has connected. */
export interface CloudAccount {
  readonly id: string;
  readonly service: CloudServiceId;
  readonly label: string;
  /** A test account is answered inside the application. */
  readonly mode: "live" | "test";
  readonly connected: string;
}

export const CLOUD_SERVICES = [
  "local",
  "sharepoint",
  "onedrive",
  "box",
  "dropbox",
  "egnyte",
  "procore",
  "autodesk",
  "docusign",
] as const;
export type CloudServiceId = (typeof CLOUD_SERVICES)[number];

/** What a site has set up for each outside service. */
export type ServiceSettings = Readonly<Partial<Record<CloudServiceId, Readonly<Record<string, unknown>>>>>;

/** Where an open drawing came from, and where it is saved back to. */
export type DrawingOrigin =
  | { readonly kind: "library"; readonly id: string; readonly name: string; readonly space: string }
  | AccountOrigin
  | { readonly kind: "session"; readonly id: string; readonly name: string };

export interface AccountOrigin {
  readonly kind: "account";
  readonly account: string;
  readonly id: string;
  readonly folder: string | null;
  readonly name: string;
}

/** For one that was stored. */
export function isAccountOrigin(value: unknown): value is AccountOrigin {
  if (!isPlainObject(value) || value.kind !== "account") return false;
  const { account, id, folder, name } = value;
  return [account, id, folder ?? "", name].every((text) => typeof text === "string");
}
