// Runs in the page, inside the bridge script: the page's end of the messages to and from the host.
import type { PickedFile } from "@quorvel/core/bridge/files";
import { wait } from "@quorvel/core/events/wait";
import { DOCUMENT_HEADER, HOST_CHANNELS, HOST_PATHS, KEY_HEADER } from "../pages/addresses";
import { encodeParts } from "../pages/encoding";
import type { HostMessage, PageMessage } from "../pages/pageMessages";
import { offerHostTools } from "./hostTools";
import { readMessages } from "./messageStream";
import { PickedFiles } from "./pickedFiles";
import { keepWindowManners } from "./windowManners";

/** Between two tries to hear from the host again. */
const FOLLOW_AGAIN_MS = 50;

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

  /** Resolves once the host has taken the message. */
  function post(message: PageMessage): Promise<void> {
    // Encoded now, so that what the page does to its record afterwards doesn't reach the host.
    const body = new Blob(encodeParts(message));
    const posted = lastPost.then(async () => {
      const { ok } = await fetchFromHost(HOST_PATHS.messages, bare({ method: "POST", headers, body }));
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

  /**
   * The stream should end with the page or with the host, which ends the window. But the browser stops all that a page reads
   * when it is to save that page: its own Ctrl+S does so while the list of a dropdown is open, and no page hears of that key.
   */
  async function follow(): Promise<void> {
    for (;;) {
      try {
        const { ok, body } = await fetchFromHost(HOST_PATHS.stream, bare({ headers }));
        if (!ok) return; // another document counts by now
        for await (const message of readMessages(body!)) receive(message as HostMessage);
      } catch {
        await wait(FOLLOW_AGAIN_MS);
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
