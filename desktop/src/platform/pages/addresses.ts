// The page's address to the shell is app://quorvel/…; its browser reaches it at an address that counts as secure.

export const APP_ORIGIN = "app://quorvel";
export const SERVED_HOST = "quorvel.localhost";
export const SERVED_ORIGIN = `http://${SERVED_HOST}`;

/** The page that the window begins with. */
export const START_PAGE = "/index.html";

/** Addresses of the host itself, which are no files of the page. */
export const HOST_PATHS = {
  /** Takes messages and requests. */
  messages: "/.host/messages",
  /** Answers requests that the page waits for. */
  wait: "/.host/wait",
  /** Everything that the host tells the page, without an end. */
  stream: "/.host/stream",
} as const;

/** Channels of the host's own messages. */
export const HOST_CHANNELS = {
  leave: "host:leave",
  windowChanged: "host:window-changed",
  clearCaches: "host:clear-caches",
  /** Says nothing but what the header of every message says: how many the page has received. */
  received: "host:received",
} as const;

/** Names the document that a message comes from. */
export const DOCUMENT_HEADER = "x-quorvel-document";
/** Carries the key that only the bridge script of the main frame has. */
export const KEY_HEADER = "x-quorvel-key";

/** Counts the messages that the document has received from the host. */
export const RECEIVED_HEADER = "x-quorvel-received";
/** Numbers the messages that the document sends: one that is sent again keeps its number. */
export const MESSAGE_HEADER = "x-quorvel-message";

export function toServedUrl(url: string): string {
  return url.startsWith(`${APP_ORIGIN}/`) ? SERVED_ORIGIN + url.slice(APP_ORIGIN.length) : url;
}

export function toAppUrl(url: string): string {
  const isServed = url === SERVED_ORIGIN || url.startsWith(`${SERVED_ORIGIN}/`);
  return isServed ? APP_ORIGIN + url.slice(SERVED_ORIGIN.length) : url;
}
