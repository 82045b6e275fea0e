import type {
  AnswerStart,
  PageMessageChannel,
  PageMessages,
  PageRequestChannel,
  PageRequests,
  ShellMessageChannel,
  ShellMessages,
} from "@quorvel/core/bridge/channels";
import { REFUSALS, START_CHANNEL } from "@quorvel/core/bridge/channels";
import { Emitter } from "@quorvel/core/events/emitter";
import { isAppUrl } from "../origin/appOrigin";
import type { MessageSender, Messages, PageContents } from "../platform/desktopHost";
import { failureOf, StatedRefusal } from "./refusals";

/** The arguments as they arrive: the page may send anything. */
type Unchecked<Args extends unknown[]> = { [Index in keyof Args]: unknown };

interface PageLinkEvents {
  /** The page can open drawings. */
  ready: undefined;
}

/**
 * The shell's end of the messages to and from the page in the application's window. Whatever any other page or frame
 * sends is dropped, or refused as its channel says.
 */
export class PageLink {
  readonly events = new Emitter<PageLinkEvents>();
  readonly #messages: Messages;
  #contents: PageContents | null = null;
  #isReady = false;

  constructor(messages: Messages) {
    this.#messages = messages;
    this.on("desktop:ready", () => {
      this.#isReady = true;
      this.events.emit("ready");
    });
  }

  /** The page in the application's window; null while there is none. */
  get contents(): PageContents | null {
    return this.#contents;
  }

  /** Whether the page has shown that it listens. */
  get isReady(): boolean {
    return this.#isReady && this.#contents !== null;
  }

  /** Follows the page of a new window; null when the window has closed. */
  follow(contents: PageContents | null): void {
    this.#contents = contents;
    this.#isReady = false;
    const forget = () => {
      this.#isReady = false;
    };
    contents?.events.on("new-document", forget);
    contents?.events.on("crashed", forget);
  }

  /** A page that asks for a drawing listens. */
  noteListening(): void {
    this.#isReady = true;
  }

  /** Sends to the page of now, if there is one. */
  send<Channel extends ShellMessageChannel>(channel: Channel, ...args: ShellMessages[Channel]): void {
    this.#contents?.send(channel, ...args);
  }

  /** Listens to messages without a reply. */
  on<Channel extends PageMessageChannel>(
    channel: Channel,
    handler: (...args: Unchecked<PageMessages[Channel]>) => void,
  ): void {
    this.#messages.on(channel, (sender, ...args) => {
      if (this.#isFromApp(sender)) handler(...(args as Unchecked<PageMessages[Channel]>));
    });
  }

  /**
   * Answers requests. Each handler checks the types and bounds of its arguments before it acts. It tells its failures in
   * the form of its channel; one that it didn't foresee is answered as a refusal, so that the page isn't left waiting.
   */
  answer<Channel extends PageRequestChannel>(
    channel: Channel,
    handler: (
      ...args: Unchecked<Parameters<PageRequests[Channel]>>
    ) => ReturnType<PageRequests[Channel]> | Promise<ReturnType<PageRequests[Channel]>>,
  ): void {
    this.#messages.handle(channel, async (sender, ...args) => {
      if (!this.#isFromApp(sender)) return REFUSALS[channel]();
      try {
        return await handler(...(args as Unchecked<Parameters<PageRequests[Channel]>>));
      } catch (error) {
        if (error instanceof StatedRefusal) throw error;
        console.error(`${channel} failed:`, error);
        return failureOf(channel);
      }
    });
  }

  /** Answers what each page asks before it is painted first. */
  answerStart(answer: AnswerStart): void {
    this.#messages.handleSync(START_CHANNEL, ({ contents }) => (contents === this.#contents ? answer() : {}));
  }

  #isFromApp({ contents, mainFrame, url }: MessageSender): boolean {
    return this.#contents !== null && contents === this.#contents && mainFrame && isAppUrl(url);
  }
}
