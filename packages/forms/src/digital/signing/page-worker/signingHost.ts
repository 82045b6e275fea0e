/*
 * Answers the page's requests to sign, to look into an ID file and to make a test ID, each under
 * the id it came with. Signing an encrypted drawing makes a detour: the host posts the signed
 * bytes as `lock`, and the signing rests until a `locked` message with the same id brings
 * encrypted bytes or an error. Those waiting signings are the only state, so signings that overlap
 * need different ids.
 */
import type { SignRequest } from "@quorvel/core/bridge/signing";
import { Pkcs12Error } from "../../keys/pkcs12/pkcs12Error";
import { readPkcs12 } from "../../keys/pkcs12/readPkcs12";
import { type CertificateSummary, summariseCertificate } from "../../keys/test-ids/certificateSummary";
import { makeTestId } from "../../keys/test-ids/makeTestId";
import { runSign } from "../core/runSign";
import { relayFetchTsa, relayRevocationFetch } from "./relayFetches";
import type { SigningWorkerReply, SigningWorkerRequest } from "./signingMessages";

/** Posts an answer; the buffers belong to the page from then on. */
export type PostReply = (reply: SigningWorkerReply, transfer?: Transferable[]) => void;

interface LockWait {
  readonly resolve: (bytes: Uint8Array) => void;
  readonly reject: (error: Error) => void;
}

/** Signs for the page. It keeps nothing between requests: no key, no password, no file. */
export class SigningHost {
  /** By the id of the signing that waits. */
  readonly #locks = new Map<number, LockWait>();

  constructor(private readonly post: PostReply) {}

  async answer(message: SigningWorkerRequest): Promise<void> {
    const { id } = message;
    try {
      if (message.op === "locked") this.#locked(message);
      else if (message.op === "sign") await this.#sign(id, message.request, message.relay);
      else if (message.op === "inspect") this.post({ id, info: await inspect(message.bytes, message.password) });
      else await this.#makeTest(id, message.name, message.password);
    } catch (error) {
      // A thrown null or an empty message still gives the page a text to show.
      this.post({ id, error: (error as Error | null)?.message || "Signing failed" });
    }
  }

  async #sign(id: number, request: SignRequest, relay: string | null): Promise<void> {
    // Handed on only when the request is marked as encrypted; otherwise `runSign` gets no such
    // option.
    const lockUpdate = (signed: Uint8Array) => this.#lock(id, signed);
    const reply = await runSign(request, {
      fetchTsa: relayFetchTsa(relay),
      revocationFetch: relayRevocationFetch(relay),
      ...(request.encrypted && { lockUpdate }),
    });
    // The signed file is moved, not copied; a refusal has no bytes to move.
    this.post({ id, reply }, reply.ok ? [reply.bytes.buffer] : []);
  }

  /** The page has the drawing's key. */
  #lock(id: number, signed: Uint8Array): Promise<Uint8Array> {
    return new Promise((resolve, reject) => {
      // Registered before posting, so the answer is sure to find it.
      this.#locks.set(id, { resolve, reject });
      this.post({ id, lock: signed });
    });
  }

  #locked({ id, bytes, error }: SigningWorkerRequest & { op: "locked" }): void {
    const wait = this.#locks.get(id);
    // A second answer with this id then finds nothing and is ignored.
    this.#locks.delete(id);
    if (bytes) wait?.resolve(bytes);
    else wait?.reject(new Error(error || "The encrypted drawing could not be prepared for signing"));
  }

  async #makeTest(id: number, name: string, password: string): Promise<void> {
    const made = await makeTestId(name, password);
    this.post({ id, made }, [made.p12.buffer]);
  }
}

async function inspect(bytes: Uint8Array, password: string): Promise<CertificateSummary> {
  try {
    const { certificate, privateKey } = await readPkcs12(bytes, password);
    // Only the certificate is needed, so the key's bytes are overwritten at once.
    privateKey.fill(0);
    return summariseCertificate(certificate);
  } catch (error) {
    throw error instanceof Pkcs12Error ? error : new Error("That file could not be read");
  }
}
