import { desktopIdStore, type ListedId, storedIdFile } from "@app/state/digital-ids/digitalIds";
import type { SigningIdentity } from "@quorvel/core/bridge/signing";
import type { CertificateSummary } from "@quorvel/forms/digital/keys/test-ids/certificateSummary";
import type { PickedBytes } from "./PickFileField";

export type IdentitySource = "file" | "stored" | "store" | "test";

/** What the person has said so far of the certificate to sign with. */
export interface IdentityDraft {
  readonly source: IdentitySource;
  readonly file: PickedBytes | null;
  /** Of the file, or of the stored ID. */
  readonly password: string;
  /** What the file holds, once its password has opened it. */
  readonly summary: CertificateSummary | null;
  /** Of the computer's own store. */
  readonly thumbprint: string | null;
  readonly storedId: ListedId | null;
}

export const NO_IDENTITY: IdentityDraft = {
  source: "file",
  file: null,
  password: "",
  summary: null,
  thumbprint: null,
  storedId: null,
};

export function isIdentityComplete({ source, file, password, thumbprint, storedId }: IdentityDraft): boolean {
  if (source === "file") return file !== null && password !== "";
  if (source === "store") return thumbprint !== null;
  if (source === "stored") return storedId !== null && (desktopIdStore() || password !== "");
  return false;
}

/** Null when the stored ID is gone. */
export async function signingIdentityOf(draft: IdentityDraft): Promise<SigningIdentity | null> {
  const { source, file, password, thumbprint, storedId } = draft;
  if (source === "file") return file && { kind: "pkcs12", bytes: file.bytes, password };
  if (source === "store") return thumbprint === null ? null : { kind: "store", thumbprint };
  if (source !== "stored" || !storedId) return null;
  if (desktopIdStore()) return storedId.thumbprint ? { kind: "store", thumbprint: storedId.thumbprint } : null;
  const bytes = await storedIdFile(storedId.id);
  return bytes && { kind: "pkcs12", bytes, password };
}
