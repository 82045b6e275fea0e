// Runs in the page, inside the bridge script: the page's end of the messages to and from the host.
import type { PickedFile } from "@quorvel/core/bridge/files";
import { wait } from "@quorvel/core/events/wait";
import {
  DOCUMENT_HEADER,
  HOST_CHANNELS,
  HOST_PATHS,
  KEY_HEADER,
  MESSAGE_HEADER,
  RECEIVED_HEADER,
} from "../pages/addresses";
import { encodeParts } from "../pages/encoding";
import type { HostMessage, PageMessage } from "../pages/pageMessages";
import { offerHostTools } from "./hostTools";
import { readMessages, TooLargeMessage } from "./messageStream";
import { PickedFiles } from "./pickedFiles";
import { keepWindowManners } from "./windowManners";

/** Between two tries to reach the host. */
const TRY_AGAIN_MS = 50;
/** The browser may need some seconds to set itself up anew. What it can't send at all fails then. */
const MOST_TRIES = 100;
/** The host keeps what it has sent until the page confirms it, at the latest after this time. */
const CONFIRM_MS = 1000;

type Listener = (args: unknown[]) => void;
type Waiting = { resolve: (reply: unknown) => void; reject: (error: Error) => void };

export interface HostConnection {
  /** Sends a message without a reply. Messages and requests arrive in the order sent. */
  send(channel: string, ...args: unknown[]): void;
  ask(channel: string, ...args: unknown[]): Promise<unknown>;
  /** Waits for the reply and does nothing else meanwhile: for what the page must know before its first paint. */
  askAndWait(channel: string, ...args: unknown[]): unknown;
  /** Adds a listener for messages of the host; gives the function that removes it. */
  listen<Args extends unknown[]>(channel: string, listener: (...args: Args) => void): () => void;
  /** Names to the host a file that the user picked or dropped; null for a file that the page made itself. */
  pickedFile(file: File): PickedFile | null;
  clearCaches(): void;
}

// Taken before any other script runs: what a script puts in their place later must not be given the key.
const fetchFromHost = window.fetch.bind(window);
const { assign, create, freeze } = Object;

/** A record that inherits nothing, so that no getter which a script adds to all objects can look into it. */
function bare<Members extends object>(members: Members): Members {
  return freeze(assign(create(null), members));
}

/** `key` proves to the host that the bridge script sends, and not a frame inside the page. */
export function connectHost(key: string): HostConnection {
  const headers = bare({ [KEY_HEADER]: key, [DOCUMENT_HEADER]: crypto.randomUUID() });
  const waiting = new Map<number, Waiting>();
  const listeners = new Map<string, Set<Listener>>();
  let lastId = 0;
  let lastPost: Promise<void> = Promise.resolve();
  let lastNumber = 0;
  let received = 0;
  let isConfirming = false;

  /** Each request says how much the page has received: the host keeps the rest, in case the browser loses it. */
  function reach(path: string, more?: { number: number; body: Blob }): Promise<Response> {
    const confirming = { ...headers, [RECEIVED_HEADER]: `${received}` };
    if (!more) return fetchFromHost(path, bare({ headers: bare(confirming) }));
    const numbered = bare({ ...confirming, [MESSAGE_HEADER]: `${more.number}` });
    return fetchFromHost(path, bare({ method: "POST", headers: numbered, body: more.body }));
  }

  /** The browser may stop a message on its way, or the answer to it: it is sent again then, and the host takes none twice. */
  async function deliver(body: Blob): Promise<Response> {
    const number = ++lastNumber;
    for (let tries = 1; ; tries++) {
      try {
        return await reach(HOST_PATHS.messages, { number, body });
      } catch (error) {
        if (tries === MOST_TRIES) throw error;
        await wait(TRY_AGAIN_MS);
      }
    }
  }

  /** Resolves once the host has taken the message. */
  function post(message: PageMessage): Promise<void> {
    // Encoded now, so that what the page does to its record afterwards doesn't reach the host.
    const body = new Blob(encodeParts(message));
    const posted = lastPost.then(async () => {
      const { ok } = await deliver(body);
      if (!ok) throw new Error(`${message.channel} was not taken by the application.`);
    });
    lastPost = posted.catch(() => {});
    return posted;
  }

  function send(channel: string, ...args: unknown[]): void {
    post({ channel, args }).catch((error) => console.error(error));
  }

  function ask(channel: string, ...args: unknown[]): Promise<unknown> {
    const id = ++lastId;
    return new Promise((resolve, reject) => {
      waiting.set(id, { resolve, reject });
      post({ channel, args, id }).catch((error) => {
        waiting.delete(id);
        reject(error);
      });
    });
  }

  function receive(message: HostMessage): void {
    if ("channel" in message) {
      for (const listener of [...(listeners.get(message.channel) ?? [])]) {
        try {
          listener(message.args);
        } catch (error) {
          reportError(error); // one listener's fault keeps no message from the others
        }
      }
      return;
    }
    const request = waiting.get(message.id);
    waiting.delete(message.id);
    if ("error" in message) request?.reject(new Error(message.error));
    else request?.resolve(message.reply);
  }

  async function confirmSoon(): Promise<void> {
    if (isConfirming) return;
    isConfirming = true;
    await wait(CONFIRM_MS);
    isConfirming = false;
    send(HOST_CHANNELS.received);
  }

  /**
   * The stream should end with the page or with the host, which ends the window. But the browser stops all that a page reads
   * when it is to save that page: its own Ctrl+S does so while the list of a dropdown is open, and no page hears of that key.
   */
  async function follow(): Promise<void> {
    for (;;) {
      try {
        const { ok, body } = await reach(HOST_PATHS.stream);
        if (!ok) return; // another document counts by now
        for await (const message of readMessages(body!)) {
          received++;
          receive(message as HostMessage);
          void confirmSoon();
        }
      } catch (error) {
        if (error instanceof TooLargeMessage) {
          received++; // or it would come again and again
          const { id } = error.value as { id?: number };
          if (id !== undefined) receive({ id, error: error.message });
        }
        await wait(TRY_AGAIN_MS);
      }
    }
  }
  void follow();

  const picked = new PickedFiles();
  offerHostTools(picked, () => lastPost);
  keepWindowManners({
    leave: (request) => send(HOST_CHANNELS.leave, request),
    changed: (focused) => send(HOST_CHANNELS.windowChanged, focused),
  });
  return {
    send,
    ask,
    askAndWait(channel, ...args) {
      const request = new XMLHttpRequest();
      request.open("POST", HOST_PATHS.wait, false);
      for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value);
      request.send(new Blob(encodeParts({ channel, args })));
      return request.status === 200 ? JSON.parse(request.responseText).reply : undefined;
    },
    listen<Args extends unknown[]>(channel: string, listener: (...args: Args) => void) {
      const all = listeners.get(channel) ?? new Set();
      const call: Listener = (args) => listener(...(args as Args));
      listeners.set(channel, all.add(call));
      return () => void all.delete(call);
    },
    pickedFile: (file) => picked.numberOf(file),
    clearCaches: () => send(HOST_CHANNELS.clearCaches),
  };
}
