import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import type { SecretStorage } from "../desktopHost";
import { findProgram, type RunTool, runTool } from "./tools";

const CIPHER = "aes-256-gcm";
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const ATTRIBUTES = ["application", "quorvel-pdf", "purpose", "sealed-secrets"];

/**
 * Seals texts with a key that lies in the user's keyring (the desktop's Secret Service). Where there is no keyring
 * nothing is sealed: a key beside the sealed text would protect nothing.
 */
export class KeyringStorage implements SecretStorage {
  readonly #run: RunTool;
  readonly #tool: string | null;
  #key: Promise<Buffer> | null = null;

  constructor(run: RunTool = runTool, tool: string | null = findProgram("secret-tool")) {
    this.#run = run;
    this.#tool = tool;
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

  /** Asked once; a failure is forgotten, since the keyring may be unlocked later. */
  #readKey(): Promise<Buffer> {
    this.#key ??= this.#lookUpKey().catch((error) => {
      this.#key = null;
      throw error;
    });
    return this.#key;
  }

  async #lookUpKey(): Promise<Buffer> {
    if (!this.#tool) throw new Error("This computer has no keyring.");
    const found = await this.#run(this.#tool, ["lookup", ...ATTRIBUTES]);
    if (found.code === 0 && found.output) return Buffer.from(found.output.trim(), "base64");
    const listed = await this.#run(this.#tool, ["search", "--all", ...ATTRIBUTES]);
    if (listed.output) throw new Error("The keyring is locked."); // a new key would take the place of the one there
    const key = randomBytes(32);
    const stored = await this.#run(this.#tool, ["store", "--label=Quorvel PDF", ...ATTRIBUTES], key.toString("base64"));
    if (stored.code !== 0) throw new Error("The keyring could not be used.");
    return key;
  }
}
