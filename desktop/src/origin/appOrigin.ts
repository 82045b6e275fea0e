// The rules of the page's own origin: which file an address names, and what the page may do. They know nothing of the
// host.
import { extname, posix, resolve, sep } from "node:path";

const APP_SCHEME = "app";
const APP_HOST = "quorvel";
const APP_ORIGIN = `${APP_SCHEME}://${APP_HOST}`;
export const APP_INDEX = `${APP_ORIGIN}/index.html`;

export const CONTENT_SECURITY_POLICY = [
  "default-src 'self'",
  "script-src 'self' 'wasm-unsafe-eval'", // some images are decoded with WebAssembly
  "worker-src 'self' blob:",
  "style-src 'self' 'unsafe-inline'", // generated elements carry styles of their own
  "img-src 'self' data: blob:",
  "font-src 'self' data:",
  "media-src 'self' data: blob:",
  "connect-src 'self' data: blob:",
  "object-src 'none'",
  "frame-src 'self' blob: data:",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join("; ");

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".map": "application/json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".ico": "image/x-icon",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
  ".ttf": "font/ttf",
  ".otf": "font/otf",
  ".pdf": "application/pdf",
  ".wasm": "application/wasm",
  ".txt": "text/plain; charset=utf-8",
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
};

export function mimeType(file: string): string {
  return CONTENT_TYPES[extname(file).toLowerCase()] ?? "application/octet-stream";
}

function parseUrl(url: string): URL | null {
  return URL.canParse(url) ? new URL(url) : null;
}

export function isAppUrl(url: string): boolean {
  const parsed = parseUrl(url);
  return parsed?.protocol === `${APP_SCHEME}:` && parsed.host === APP_HOST;
}

/** Whether an address belongs into the system's browser or mail program. */
export function isExternalLink(url: string): boolean {
  return ["https:", "http:", "mailto:"].includes(parseUrl(url)?.protocol ?? "");
}

/** The file under `root` that an address of the page names; null for any other address. */
export function resolveAppFile(root: string, url: string): string | null {
  if (!isAppUrl(url)) return null;
  const path = decodePath(new URL(url).pathname);
  if (path === null || path.includes("\0")) return null;
  const whole = resolve(root);
  const file = resolve(whole, `.${posix.normalize(`/${path === "/" || path === "" ? "index.html" : path}`)}`);
  // A back-slash can still climb on Windows.
  return file === whole || file.startsWith(whole + sep) ? file : null;
}

function decodePath(path: string): string | null {
  try {
    return decodeURIComponent(path);
  } catch {
    return null;
  }
}

/** Pasting reads the clipboard, at once or a moment later; copying writes it. */
const PAGE_PERMISSIONS: readonly string[] = [
  "clipboard-read",
  "deprecated-sync-clipboard-read",
  "clipboard-sanitized-write",
  "fullscreen",
];

export interface PermissionQuestion {
  permission: string;
  /** Whether the page in the application's window asks. */
  ownWindow: boolean;
  mainFrame: boolean;
  origin: string;
  embeddingOrigin?: string;
}

export function allowPermission(question: PermissionQuestion): boolean {
  const { permission, ownWindow, mainFrame, origin, embeddingOrigin } = question;
  if (!PAGE_PERMISSIONS.includes(permission) || !ownWindow || !mainFrame) return false;
  return isAppOrigin(origin) && (embeddingOrigin === undefined || isAppOrigin(embeddingOrigin));
}

function isAppOrigin(origin: string): boolean {
  return origin === APP_ORIGIN || isAppUrl(origin);
}
