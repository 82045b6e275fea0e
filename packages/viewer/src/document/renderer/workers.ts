/** The sending side of a channel to one of the renderer's workers. */
export interface MessageChannelHandler {
  send(name: string, data: unknown, transfers?: Transferable[]): void;
  sendWithPromise(name: string, data: unknown): Promise<unknown>;
  sendWithStream?(...request: unknown[]): ReadableStream;
  on(name: string, handler: (data: unknown) => unknown): void;
}

/** The worker that draws pages. */
export interface RendererWorker {
  /** Settles when the worker has started. */
  readonly promise: Promise<void>;
  /** Null until the worker has started, and after it was destroyed. */
  readonly messageHandler: MessageChannelHandler | null;
  readonly destroyed: boolean;
  destroy(): void;
}

/** The message that hands a stretch of a page's drawing list to the renderer worker. */
export const OPERATOR_LIST_MESSAGE = "AppendOperatorList";

export interface OperatorListChunk {
  readonly pageProxyId: number;
  readonly fnArray: readonly number[];
  readonly argsArray: readonly unknown[];
}
