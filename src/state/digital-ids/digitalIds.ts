import { type DigitalId, ID_LIMITS } from "@quorvel/core/bridge/signing";
import { hexText } from "@quorvel/core/hexText";
import { holderName } from "@quorvel/forms/digital/certificates/certificateNames";
import { readPkcs12 } from "@quorvel/forms/digital/keys/pkcs12/readPkcs12";
import { digest } from "@quorvel/forms/digital/keys/provider/digests";
import { EntryStore } from "../browserDatabase";
import { Store } from "../store";
import { useStore } from "../useStore";

export const browserIds = new EntryStore<StoredId>("quorvel-digital-ids", "ids", "id");

/** An ID of the list. The shell tells its thumbprint and whether it is saved, the browser its certificate. */
export type ListedId = Omit<DigitalId, "thumbprint" | "saved"> &
  Partial<Pick<DigitalId, "thumbprint" | "saved">> &
  Pick<StoredId, "certificate">;

const state = new Store<{ readonly ids: readonly ListedId[]; readonly isDialogOpen: boolean }>({
  ids: [],
  isDialogOpen: false,
});

/** In the desktop application the shell keeps the IDs, and their private keys never leave it. */
export const desktopIds = () => globalThis.window?.quorvelDesktop?.digitalIds ?? null;

export function desktopIdStore(): boolean {
  return desktopIds() !== null;
}

export function useDigitalIds(): readonly ListedId[] {
  return useStore(state, ({ ids }) => ids);
}

export function useDigitalIdsOpen(): boolean {
  return useStore(state, ({ isDialogOpen }) => isDialogOpen);
}

export function setDigitalIdsOpen(isDialogOpen: boolean): void {
  state.set({ isDialogOpen });
}

/** Reads the list anew and tells everybody who follows it. */
export async function listDigitalIds(): Promise<readonly ListedId[]> {
  const desktop = desktopIds();
  const ids = desktop ? (await desktop.list()).ids : (await browserIds.all()).map(({ bytes: _, ...listed }) => listed);
  state.set({ ids });
  return ids;
}

/** Adds an ID file. Fails with a sentence for the person. */
export async function addDigitalId(file: Uint8Array, password: string): Promise<ListedId> {
  const added = await (desktopIds() ? addToShell(file, password) : addToBrowser(file, password));
  const ids = await listDigitalIds();
  return ids.find(({ id }) => id === added.id) ?? added;
}

async function addToShell(file: Uint8Array, password: string): Promise<ListedId> {
  const answer = await desktopIds()!.add(file, password);
  if (!answer.ok) throw new Error(answer.error);
  return answer.id;
}

async function addToBrowser(file: Uint8Array, password: string): Promise<ListedId> {
  const { maxBytes, maxIds } = ID_LIMITS;
  const known = await listDigitalIds();
  if (file.length === 0) throw new Error("The file is empty.");
  if (file.length > maxBytes) throw new Error("The file is too large for a digital ID.");
  if (known.length >= maxIds) throw new Error(`At most ${maxIds} digital IDs can be kept.`);
  const opened = await readPkcs12(file, password).catch(() => null);
  if (!opened) throw new Error("Wrong password, or not a digital ID.");
  opened.privateKey.fill(0);
  const { der, subject, issuer, notBefore, notAfter } = opened.certificate;
  const fingerprint = fingerprintText(await digest("SHA-256", der));
  if (known.some((listed) => listed.fingerprint === fingerprint)) {
    throw new Error("This digital ID is already in the list.");
  }
  const listed = {
    id: fingerprint,
    subject: holderName(subject),
    issuer: holderName(issuer),
    notBefore,
    notAfter,
    fingerprint,
    certificate: der.slice(),
  };
  await browserIds.put({ ...listed, bytes: file.slice() });
  return listed;
}

/** "0A:1B:...". */
function fingerprintText(bytes: Uint8Array): string {
  return hexText(bytes).toUpperCase().match(/../g)!.join(":");
}

/** Fails when the ID is still there, which the shell tells by its list alone. */
export async function removeDigitalId(id: string): Promise<void> {
  await (desktopIds()?.remove(id) ?? browserIds.remove(id));
  const left = await listDigitalIds();
  if (left.some((listed) => listed.id === id)) throw new Error("The digital ID is still in the list.");
}

/** The file of an ID that the browser keeps. */
export async function storedIdFile(id: string): Promise<Uint8Array | null> {
  if (desktopIds()) return null;
  return (await browserIds.get(id))?.bytes.slice() ?? null;
}

export async function idCertificate({ id, certificate }: ListedId): Promise<Uint8Array | null> {
  return desktopIds() ? desktopIdCertificate(id) : (certificate ?? null);
}

export async function desktopIdCertificate(id: string): Promise<Uint8Array | null> {
  return (await desktopIds()?.certificate(id)) ?? null;
}

/** Adds the certificate to a record of the browser that lacks it. False when there is none to add it to. */
export async function keepIdCertificate(id: string, certificate: Uint8Array): Promise<boolean> {
  if (desktopIds() || certificate.length === 0 || certificate.length > ID_LIMITS.maxBytes) return false;
  const record = await browserIds.get(id);
  if (!record) return false;
  await browserIds.put({ ...record, certificate: certificate.slice() });
  await listDigitalIds();
  return true;
}

/** An ID that the browser keeps. Its file stays protected by its own password, which is never stored. */
interface StoredId {
  /** The fingerprint of its certificate. */
  readonly id: string;
  readonly subject: string;
  readonly issuer: string;
  readonly notBefore: number;
  readonly notAfter: number;
  readonly fingerprint: string;
  /** Older records lack it until the ID is used again. */
  readonly certificate?: Uint8Array;
  /** The whole file as it was added. */
  readonly bytes: Uint8Array;
}
