import { createPrivateKey, sign } from "node:crypto";
import { join } from "node:path";
import { type AddedId, type DigitalId, type DigitalIdList, ID_LIMITS } from "@quorvel/core/bridge/signing";
import { WorkQueue } from "@quorvel/core/events/workQueue";
import type { IdFileContents } from "../../../signer/readIdFile";
import type { StoreSignature } from "../../../signer/signInMain";
import type { SecretStorage } from "../../platform/desktopHost";
import { type KeptId, MAX_CHAIN, readSavedIds, setIdFileAside, writeIdFile } from "./idFile";
import { fingerprintOf, isIdRef, thumbprintOf } from "./idReferences";

const MAX_PASSWORD = 1024;
const MAX_SIGNED_BYTES = 2 ** 20;
const MAX_NAME = 256;
const NOT_AN_ID = "Wrong password, or not a digital ID.";

/** Opens a PKCS#12 file; fails when the password is wrong or the file is none. */
export type ReadIds = (bytes: Uint8Array, password: string) => Promise<IdFileContents>;

/**
 * The person's digital IDs. A private key leaves it only for the moment in which it is used. Keys are saved sealed, and
 * where the computer can't seal them, they are kept until the application closes.
 */
export class DigitalIdStore {
  readonly #file: string;
  #ids: readonly KeptId[] = [];
  /** Whether the list holds all that the file does. */
  #isRead = false;
  /** Whether the file holds something that the list doesn't. */
  #isDamaged = false;
  /** None works on a list that another one changes. */
  readonly #work = new WorkQueue();

  constructor(
    folder: string,
    private readonly secrets: SecretStorage,
    private readonly readFile: ReadIds,
  ) {
    this.#file = join(folder, "digital-ids.json");
  }

  async list(): Promise<DigitalIdList> {
    const ids = await this.#loaded();
    return { ids: ids.map(({ facts }) => ({ ...facts })), persistent: await this.#canSave() };
  }

  async find(reference: unknown): Promise<KeptId | null> {
    if (!isIdRef(reference)) return null;
    const ids = await this.#loaded();
    return ids.find(({ facts }) => facts.id === reference || facts.thumbprint === reference) ?? null;
  }

  async add(bytes: unknown, password: unknown): Promise<AddedId> {
    const { length } = await this.#loaded();
    if (!(bytes instanceof Uint8Array) || typeof password !== "string") return refusal("Not a digital ID.");
    const problem = addProblem(bytes, password, length);
    if (problem) return refusal(problem);
    const contents = await this.readFile(bytes, password).catch(() => null);
    if (!contents) return refusal(NOT_AN_ID);
    return this.#work
      .run(() => this.#keep(contents))
      .catch(() => refusal("This digital ID could not be kept."))
      .finally(() => contents.privateKey.fill(0));
  }

  async #keep(contents: IdFileContents): Promise<AddedId> {
    const { certificate, chain, subject, issuer, notBefore, notAfter, privateKey } = contents;
    const saved = await this.#canSave();
    await this.#load(saved);
    const id = fingerprintOf(certificate);
    if (this.#ids.some(({ facts }) => facts.id === id)) return refusal("This digital ID is already in the list.");
    if (this.#ids.length >= ID_LIMITS.maxIds) return refusal(tooManyText());
    privateKeyOf(privateKey); // fails for a key that nothing can be signed with
    const facts: DigitalId = {
      id,
      thumbprint: thumbprintOf(certificate),
      subject: subject.slice(0, MAX_NAME),
      issuer: issuer.slice(0, MAX_NAME),
      notBefore,
      notAfter,
      fingerprint: id,
      saved,
    };
    const key = saved ? await this.secrets.seal(Buffer.from(privateKey).toString("base64")) : privateKey.slice();
    const copies = chain.slice(0, MAX_CHAIN).map((der) => der.slice());
    await this.#replace([...this.#ids, { facts, certificate: certificate.slice(), chain: copies, key }]);
    return { ok: true, id: { ...facts } };
  }

  /** False when there is no such ID. */
  async remove(reference: unknown): Promise<boolean> {
    return this.#work.run(async () => {
      await this.#load();
      const found = this.#ids.find(({ facts }) => facts.id === reference || facts.thumbprint === reference);
      if (!found) return false;
      await this.#replace(this.#ids.filter((kept) => kept !== found));
      found.key.fill(0);
      return true;
    });
  }

  /** Signs with SHA-256. */
  async sign(reference: string, data: Uint8Array): Promise<StoreSignature> {
    const signature = await this.withKey(reference, async (_, pkcs8) => {
      if (data.length === 0 || data.length > MAX_SIGNED_BYTES) throw new Error("Nothing to sign");
      const key = privateKeyOf(pkcs8);
      const kind = key.asymmetricKeyType === "ec" ? "ec" : "rsa";
      return { kind, signature: new Uint8Array(sign("sha256", data, { key, dsaEncoding: "ieee-p1363" })) } as const;
    });
    if (!signature) throw new Error("That digital ID is no longer in the list");
    return signature;
  }

  /** Lends the private key, a DER PrivateKeyInfo, which is overwritten afterwards. Null when there is no such ID. */
  async withKey<Result>(
    reference: unknown,
    use: (certificate: Uint8Array, pkcs8: Uint8Array) => Promise<Result>,
  ): Promise<Result | null> {
    const found = await this.find(reference);
    if (!found) return null;
    const { facts, key, certificate } = found;
    const pkcs8 = facts.saved ? Buffer.from(await this.secrets.open(key), "base64") : Buffer.from(key);
    try {
      return await use(certificate.slice(), pkcs8);
    } finally {
      pkcs8.fill(0);
    }
  }

  async #canSave(): Promise<boolean> {
    return this.secrets.isAvailable().catch(() => false);
  }

  async #loaded(): Promise<readonly KeptId[]> {
    await this.#work.run(() => this.#load());
    return this.#ids;
  }

  /**
   * Reads the file as soon as its keys can be opened. One that can't be read now may be readable later. Who writes the file
   * afterwards asks about the key store only once: it may come back between two answers.
   */
  async #load(canOpen?: boolean): Promise<void> {
    if (this.#isRead || !(canOpen ?? (await this.#canSave()))) return;
    const found = await readSavedIds(this.#file);
    this.#isDamaged = !found?.isWhole;
    if (!found) return;
    this.#isRead = true;
    const saved = new Set(found.ids.map(({ facts }) => facts.id));
    this.#ids = [...found.ids, ...this.#ids.filter(({ facts }) => !saved.has(facts.id))];
  }

  /** The file first: what it couldn't take isn't in the list either. */
  async #replace(ids: readonly KeptId[]): Promise<void> {
    const saved = ids.filter(({ facts }) => facts.saved);
    if (saved.length > 0 || this.#ids.some(({ facts }) => facts.saved)) {
      if (this.#isDamaged) await setIdFileAside(this.#file);
      this.#isDamaged = false;
      this.#isRead = true;
      await writeIdFile(this.#file, saved);
    }
    this.#ids = ids;
  }
}

function refusal(error: string): AddedId {
  return { ok: false, error };
}

function tooManyText(): string {
  return `At most ${ID_LIMITS.maxIds} digital IDs can be kept.`;
}

/** Why a file isn't even opened. */
function addProblem(bytes: Uint8Array, password: string, count: number): string | null {
  if (bytes.length === 0) return "The file is empty.";
  if (bytes.length > ID_LIMITS.maxBytes) return "The file is too large for a digital ID.";
  if (password.length > MAX_PASSWORD) return NOT_AN_ID;
  return count >= ID_LIMITS.maxIds ? tooManyText() : null;
}

function privateKeyOf(pkcs8: Uint8Array) {
  const key = createPrivateKey({ key: Buffer.from(pkcs8), format: "der", type: "pkcs8" });
  const canSign = key.asymmetricKeyType === "rsa" || key.asymmetricKeyType === "ec";
  if (!canSign) throw new Error("This digital ID's key cannot sign");
  return key;
}
