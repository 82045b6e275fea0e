import type { CertificateOpenResult } from "@quorvel/forms/digital/encryption/encrypted-files/decryptFile";
import { readRecipients } from "@quorvel/forms/digital/encryption/encrypted-files/recipients";
import { namesRecipient, recipientKeyOf } from "@quorvel/forms/digital/encryption/identities";
import { unlockWithId, unlockWithSeed } from "@quorvel/forms/digital/encryption/opening-worker/unlockWithId";
import { readPkcs12 } from "@quorvel/forms/digital/keys/pkcs12/readPkcs12";
import { askCertificatePrompt, type CertificateAnswer, type CertificatePrompt } from "./certificatePrompt";
import {
  desktopIdStore,
  desktopIds,
  idCertificate,
  keepIdCertificate,
  type ListedId,
  listDigitalIds,
  storedIdFile,
} from "./digitalIds";

/** What the stored IDs can do for a drawing that is encrypted for certificates. */
export interface IdsForFile {
  readonly envelopes: readonly Uint8Array[];
  /** The IDs that the drawing is for. */
  readonly matching: readonly ListedId[];
  /** How many IDs there are. */
  readonly stored: number;
  /** The IDs whose certificate isn't known until their password is typed. */
  readonly unchecked: readonly ListedId[];
}

async function storedIdsForFile(bytes: Uint8Array): Promise<IdsForFile> {
  const ids = await listDigitalIds().catch((): readonly ListedId[] => []);
  const listing = readRecipients(bytes);
  if ("reason" in listing) return { envelopes: [], matching: [], stored: ids.length, unchecked: [] };
  const { envelopes, recipients } = listing;
  const matching: ListedId[] = [];
  for (const id of ids) {
    const certificate = await idCertificate(id).catch(() => null);
    const identity = certificate && (await recipientKeyOf(certificate));
    if (identity && namesRecipient(recipients, identity)) matching.push(id);
  }
  const unchecked = desktopIdStore() ? [] : ids.filter(({ certificate }) => !certificate);
  return { envelopes, matching, stored: ids.length, unchecked };
}

export type UnlockedDrawing = Pick<Extract<CertificateOpenResult, { status: "unlocked" }>, "bytes" | "lock">;
type Problem = Exclude<CertificatePrompt["problem"], null>;

/** Opens a drawing with a digital ID, asking until one fits. Fails with a sentence, also when the person cancels. */
export async function openCertificateEncrypted(bytes: Uint8Array, name: string): Promise<UnlockedDrawing> {
  const ids = await storedIdsForFile(bytes).catch(
    (): IdsForFile => ({ envelopes: [], matching: [], stored: 0, unchecked: [] }),
  );
  const { matching, unchecked } = ids;
  const others = unchecked.filter((id) => !matching.includes(id));
  const offered = [
    ...matching.map(({ id, subject }) => ({ id, subject })),
    ...others.map(({ id, subject }) => ({ id, subject, check: true as const })),
  ];
  const options = {
    noneMatch: ids.stored > 0 && offered.length === 0,
    storedNeedsPassword: !desktopIdStore(),
  };
  let problem: Problem | null = null;
  let mistyped: string | null = null;
  for (;;) {
    // The first one is chosen when the question comes again: the password that is typed then is for the same ID.
    const stored = offered.toSorted((a, b) => Number(b.id === mistyped) - Number(a.id === mistyped));
    const answer: CertificateAnswer = await askCertificatePrompt(name, problem, { ...options, stored });
    if (!answer) throw new Error("It is encrypted for certificates: it needs the digital ID it was encrypted for.");
    const opened: UnlockedDrawing | Problem = await openWith(answer, bytes, ids, offered);
    if (typeof opened !== "string") return opened;
    problem = opened;
    mistyped = opened === "id" && "storedId" in answer ? answer.storedId : null;
  }
}

async function openWith(
  answer: NonNullable<CertificateAnswer>,
  bytes: Uint8Array,
  { envelopes, unchecked }: IdsForFile,
  offered: readonly { readonly id: string }[],
): Promise<UnlockedDrawing | Problem> {
  if ("file" in answer) return openWithFile(bytes, answer.file, answer.password);
  const { storedId, password } = answer;
  if (!offered.some(({ id }) => id === storedId)) return "recipient";
  if (desktopIds()) return openWithShell(bytes, storedId, envelopes);
  const file = await storedIdFile(storedId).catch(() => null);
  if (!file) return "id";
  const isUnknown = unchecked.some(({ id }) => id === storedId);
  return openWithFile(bytes, file, password, isUnknown ? storedId : undefined);
}

async function openWithShell(
  bytes: Uint8Array,
  id: string,
  envelopes: readonly Uint8Array[],
): Promise<UnlockedDrawing | Problem> {
  // The shell refuses a list with an empty envelope, which opens nothing anyway.
  const answer = await desktopIds()!.openEnvelopes(
    id,
    envelopes.filter(({ length }) => length > 0).map((envelope) => envelope.slice()),
  );
  if (!answer.ok) return answer.reason === "unsupported" ? refuse(answer.message ?? "unsupported key") : "recipient";
  return unlocked(await unlockWithSeed(bytes, answer.seed, answer.p));
}

/** `lacking` is the stored ID whose certificate isn't kept yet. */
async function openWithFile(
  bytes: Uint8Array,
  file: Uint8Array,
  password: string,
  lacking?: string,
): Promise<UnlockedDrawing | Problem> {
  const id = await readPkcs12(file, password).catch(() => null);
  if (!id) return "id";
  try {
    // Only a convenience: the drawing opens without it.
    if (lacking) await keepIdCertificate(lacking, id.certificate.der).catch(() => false);
    return unlocked(await unlockWithId(bytes, id));
  } finally {
    id.privateKey.fill(0);
  }
}

function unlocked(result: CertificateOpenResult): UnlockedDrawing | Problem {
  if (result.status === "unlocked") return { bytes: result.bytes, lock: result.lock };
  return result.status === "unsupported" ? refuse(result.reason) : "recipient";
}

function refuse(reason: string): never {
  throw new Error(`It is encrypted for certificates in a way this app cannot open (${reason}).`);
}
