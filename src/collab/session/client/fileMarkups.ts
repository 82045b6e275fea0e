import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { wait } from "@quorvel/core/events/wait";
import type { SessionServerApi } from "../protocol/SessionServerApi";
import { LiveSessionState } from "../shared-markups/LiveSessionState";
import { collectLocalMarkups } from "../shared-markups/localMarkups";
import type { LocalMarkup } from "../shared-markups/SharedDocument";
import { SessionConnection } from "./SessionConnection";

/** A server that doesn't answer keeps nobody from starting a session: the drawing offers its markups again once it is open. */
const PATIENCE_MS = 10_000;

/** The markups that a drawing's file brings along. */
export async function readFileMarkups(bytes: Uint8Array): Promise<readonly Annotation[]> {
  const [{ readPdfAnnotations }, { readXfdf }] = await Promise.all([
    import("@quorvel/annotations/pdf/reading/readPdfAnnotations"),
    import("@quorvel/annotations/xfdf/documents"),
  ]);
  const { xfdf } = await readPdfAnnotations(bytes);
  return xfdf ? readXfdf(xfdf).annotations : [];
}

/** The same as a session sends them. */
export async function markupsOfFile(bytes: Uint8Array): Promise<LocalMarkup[]> {
  return collectLocalMarkups(await readFileMarkups(bytes), { sharedIds: new Set(), hidesAll: false });
}

/**
 * Gives the server the markups of a new session's drawings while these are still being added. Whoever else sent one of them
 * first would be taken for its owner.
 */
export class FirstOffers {
  readonly #state: LiveSessionState;
  readonly #connection: SessionConnection;
  #goOn = () => {};
  /** Nobody waits for it once more for each drawing. */
  #isSilent = false;

  constructor(api: SessionServerApi, session: string) {
    const nothing = () => {};
    this.#state = new LiveSessionState({
      ...{ keep: nothing, settled: nothing, confirmed: nothing, apply: nothing, notice: nothing, deleted: nothing },
      ...{ ended: nothing },
      ...{ author: () => "", isAuthor: () => false, inFile: () => undefined },
      send: (message) => void this.#connection.send(message),
      changed: () => this.#goOn(),
    });
    this.#connection = new SessionConnection(api.server, {
      opened: () => {
        this.#state.beginConnection();
        this.#connection.send({ t: "hello", v: 1, session, email: api.person.email, name: api.person.name });
      },
      heard: (messages) => this.#state.receive(messages),
      lost: nothing,
    });
    this.#connection.start();
  }

  /** Never fails: the session starts all the same. */
  async offer(docId: string, bytes: Uint8Array): Promise<void> {
    if (this.#isSilent) return;
    const markups = await markupsOfFile(bytes).catch((error) => {
      console.warn("The markups of a drawing could not be read for its session:", error);
      return [];
    });
    if (markups.length === 0) return;
    await this.#until(() => this.#state.takesChanges);
    this.#isSilent = !this.#state.takesChanges;
    this.#state.offer(docId, markups);
    await this.#until(() => this.#state.changes.isAnswered);
  }

  end(): void {
    this.#connection.stop();
  }

  /** Or until nobody waits any longer. */
  async #until(isSo: () => boolean): Promise<void> {
    const change = new Promise<void>((resolve) => {
      this.#goOn = () => isSo() && resolve();
      this.#goOn();
    });
    await Promise.race([change, wait(PATIENCE_MS)]);
  }
}
