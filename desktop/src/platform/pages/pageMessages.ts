import { Emitter } from "@quorvel/core/events/emitter";
import type { MessageHandler, MessageSender, Messages } from "../desktopHost";

/** A message as the page sends it; one with an `id` awaits a reply. */
export interface PageMessage {
  channel: string;
  args: unknown[];
  id?: number;
}

/** What the host sends: a message of its own, or the reply to a request. */
export type HostMessage =
  { channel: string; args: unknown[] } | { id: number; reply: unknown } | { id: number; error: string };

type Delivery = { sender: MessageSender; args: unknown[] };

/** Brings each message of the page to those who listen to its channel. */
export class MessageRouter implements Messages {
  readonly #listeners = new Emitter<Record<string, Delivery>>({
    onListenerError: (error, channel) => console.error(`${String(channel)}:`, error),
  });
  readonly #handlers = new Map<string, MessageHandler<unknown>>();
  readonly #syncHandlers = new Map<string, MessageHandler<unknown>>();

  on(channel: string, handler: MessageHandler<void>): () => void {
    return this.#listeners.on(channel, ({ sender, args }) => handler(sender, ...args));
  }

  handle(channel: string, handler: MessageHandler<unknown>): void {
    this.#handlers.set(channel, handler);
  }

  handleSync(channel: string, handler: MessageHandler<unknown>): void {
    this.#syncHandlers.set(channel, handler);
  }

  /** Takes a message without a reply. */
  deliver(sender: MessageSender, { channel, args }: PageMessage): void {
    this.#listeners.emit(channel, { sender, args });
  }

  /** Answers a request; rejects for a channel that nobody handles. */
  async answer(sender: MessageSender, { channel, args }: PageMessage): Promise<unknown> {
    return find(this.#handlers, channel)(sender, ...args);
  }

  answerSync(sender: MessageSender, { channel, args }: PageMessage): unknown {
    return find(this.#syncHandlers, channel)(sender, ...args);
  }
}

function find(handlers: Map<string, MessageHandler<unknown>>, channel: string): MessageHandler<unknown> {
  const handler = handlers.get(channel);
  if (!handler) throw new Error(`Nothing answers ${channel}`);
  return handler;
}

/** Checks the form of what came from the page. */
export function parsePageMessage(value: unknown): PageMessage | null {
  if (typeof value !== "object" || value === null) return null;
  const { channel, args, id } = value as Record<string, unknown>;
  if (typeof channel !== "string" || !Array.isArray(args)) return null;
  if (id === undefined) return { channel, args };
  return Number.isSafeInteger(id) ? { channel, args, id: id as number } : null;
}
