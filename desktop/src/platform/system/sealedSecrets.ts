import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import type { SecretStorage } from "../desktopHost";

const CIPHER = "aes-256-gcm";
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** Where the operating system keeps this user's key. */
export interface KeyKeeper {
  /** Null when none was kept yet. Fails when there may be one that can't be had now: a new one would take its place. */
  find(): Promise<Buffer | null>;
  keep(key: Buffer): Promise<void>;
}

/**
 * Seals texts with a key that the operating system keeps for this user. Where nothing keeps one nothing is sealed: a key
 * beside the sealed text would protect nothing.
 */
export class SealedSecrets implements SecretStorage {
  readonly #keeper: KeyKeeper | null;
  #key: Promise<Buffer> | null = null;

  constructor(keeper: KeyKeeper | null) {
    this.#keeper = keeper;
  }

  async isAvailable(): Promise<boolean> {
    return this.#readKey().then(
      () => true,
      () => false,
    );
  }

  async seal(text: string): Promise<Uint8Array> {
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv(CIPHER, await this.#readKey(), nonce);
    const body = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
    return new Uint8Array(Buffer.concat([nonce, cipher.getAuthTag(), body]));
  }

  async open(sealed: Uint8Array): Promise<string> {
    if (sealed.length < NONCE_BYTES + TAG_BYTES) throw new Error("The sealed text is damaged.");
    const bodyStart = NONCE_BYTES + TAG_BYTES;
    const decipher = createDecipheriv(CIPHER, await this.#readKey(), sealed.subarray(0, NONCE_BYTES));
    decipher.setAuthTag(sealed.subarray(NONCE_BYTES, bodyStart));
    return Buffer.concat([decipher.update(sealed.subarray(bodyStart)), decipher.final()]).toString("utf8");
  }

  /** Asked once; a failure is forgotten, since the system may be unlocked later. */
  #readKey(): Promise<Buffer> {
    this.#key ??= this.#findOrMakeKey().catch((error) => {
      this.#key = null;
      throw error;
    });
    return this.#key;
  }

  async #findOrMakeKey(): Promise<Buffer> {
    if (!this.#keeper) throw new Error("This computer has no keyring.");
    const found = await this.#keeper.find();
    if (found) return found;
    const key = randomBytes(KEY_BYTES);
    await this.#keeper.keep(key);
    // What was sealed with a key that isn't there tomorrow would be lost.
    const kept = await this.#keeper.find();
    if (!kept?.equals(key)) throw new Error("The keyring could not be used.");
    return key;
  }
}
