import {
  type AnswersAhead,
  PICTURE_INTENT,
  questionKey,
  REPLY,
  type SheetAnswers,
  STREAM,
  type WorkerMessage,
} from "./answers";
import { offerPaths } from "./pathTexts";

/**
 * Has the next document that a parsing worker opens shown from answers that are there already, as far as they go. The worker
 * opens the file all the same, and is asked everything else.
 */
export function answerAhead(worker: Worker, answers: AnswersAhead): void {
  const stand = new StandIn(worker, answers);
  worker.postMessage = (message: WorkerMessage, transfers?: StructuredSerializeOptions | Transferable[]) =>
    stand.take(message, transfers as Transferable[]);
  worker.addEventListener("message", (event) => stand.hear(event));
}

/** Stands between the page and the worker. */
class StandIn {
  readonly #worker: Worker;
  readonly #post: (message: WorkerMessage, transfers: Transferable[]) => void;
  readonly #answers: Pick<AnswersAhead, "opened" | "replies">;
  /** Until it is shown. */
  #sheet: SheetAnswers | null;
  #document: string | null = null;
  /** Whether the worker itself has opened it. */
  #isOpen = false;

  constructor(worker: Worker, { opened, replies, ...sheet }: AnswersAhead) {
    this.#worker = worker;
    this.#post = worker.postMessage.bind(worker);
    this.#answers = { opened, replies };
    this.#sheet = sheet;
  }

  /** Takes a message of the page. */
  take(message: WorkerMessage, transfers?: Transferable[]): void {
    const { action, callbackId, data, sourceName } = message;
    const sheet = this.#sheet;
    if (action === "GetDocRequest" && this.#document === null) {
      this.#document = (data as { readonly docId: string }).docId;
      this.#pass({ ...message, callbackId: undefined }, transfers); // it is to send no reply
      this.#reply(message, `${this.#document}_worker`);
    } else if (sourceName !== this.#document) {
      this.#pass(message, transfers);
    } else if (action === "GetOperatorList" && sheet && isFirstPicture(data as ListQuestion)) {
      this.#sheet = null;
      offerPaths((data as ListQuestion).pageProxyId, sheet.paths);
      void this.#giveList(message, sheet);
    } else if (action && callbackId && !this.#isOpen && questionKey(action, data) in this.#answers.replies) {
      this.#reply(message, this.#answers.replies[questionKey(action, data)]);
    } else {
      this.#pass(message, transfers);
      if (action === "Ready") this.#tell(message, this.#answers.opened);
    }
  }

  /** The page has been told already that the document is open. */
  hear(event: MessageEvent<WorkerMessage>): void {
    const { action, targetName } = event.data;
    if (!event.isTrusted || action !== "GetDoc" || targetName !== this.#document) return;
    this.#isOpen = true;
    event.stopImmediatePropagation();
  }

  /** When the browser refuses a font, the renderer needs the outlines of its letters: the worker is asked after all. */
  async #giveList(question: WorkerMessage, { fonts, list }: SheetAnswers): Promise<void> {
    for (const font of fonts) this.#tell(question, font);
    if (!(await areAccepted(fonts))) {
      this.#pass(question);
      return;
    }
    const { streamId } = question;
    const { pageProxyId, cacheKey } = question.data as ListQuestion;
    this.#tell(question, { stream: STREAM.started, streamId, success: true });
    for (const message of list) {
      if (message.stream) this.#tell(question, { ...message, streamId });
      else this.#tell(question, { ...message, data: { ...(message.data as object), pageProxyId, cacheKey } });
    }
    this.#tell(question, { stream: STREAM.end, streamId });
  }

  #pass(message: WorkerMessage, transfers: Transferable[] = []): void {
    this.#post(message, transfers);
  }

  #reply(question: WorkerMessage, data: unknown): void {
    this.#tell(question, { callback: REPLY.data, callbackId: question.callbackId, data });
  }

  /** Tells the one who asked. */
  #tell({ sourceName: targetName, targetName: sourceName }: WorkerMessage, message: WorkerMessage): void {
    this.#worker.dispatchEvent(new MessageEvent("message", { data: { ...message, sourceName, targetName } }));
  }
}

/** What the page asks for a drawing list with. */
interface ListQuestion {
  readonly pageIndex: number;
  readonly intent: number;
  readonly pageProxyId: number;
  readonly cacheKey: string;
}

function isFirstPicture({ pageIndex, intent }: ListQuestion): boolean {
  return pageIndex === 0 && intent === PICTURE_INTENT;
}

async function areAccepted(fonts: readonly WorkerMessage[]): Promise<boolean> {
  const faces = new Map([...document.fonts].map((face) => [face.family, face]));
  const accepted = fonts.map(async ({ data }) => {
    const face = faces.get((data as readonly string[])[0]);
    await face?.loaded;
    return face !== undefined;
  });
  return Promise.all(accepted).then(
    (answers) => answers.every(Boolean),
    () => false,
  );
}
