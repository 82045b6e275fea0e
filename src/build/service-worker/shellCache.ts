/** What the service worker does with the files of a build. */

export interface BuildFiles {
  /** Another one for every build. */
  readonly version: string;
  /** Relative to the worker's scope; "./" is the start page. */
  readonly files: readonly string[];
}

/** What it needs of the worker that it runs in. */
export interface WorkerScope {
  readonly registration: Pick<ServiceWorkerRegistration, "scope" | "installing" | "waiting">;
  readonly caches: CacheStorage;
  readonly navigator: { readonly locks?: Pick<LockManager, "query"> };
  fetch(request: Request | string): Promise<Response>;
}

const CACHE_PREFIX = "quorvel-shell-";
/** Held by every open page, with the path of the script that it began with. */
const PAGE_LOCK = "quorvel-page:";
/** Files in here are named by their content. */
const BUILT_FOLDER = "assets/";

/**
 * Some are too large to be kept for everybody. Whoever has needed one once needs it again where there is no network, whichever
 * build there is by then.
 */
const FONT_FOLDER = "fonts/";
const FONT_CACHE = "quorvel-fonts";

/** So long a page load waits for the server. */
const PAGE_PATIENCE_MS = 4000;

const cacheName = ({ version }: BuildFiles) => CACHE_PREFIX + version;

/** Fetches all files of a build, or fails. */
export async function installBuild({ registration, caches }: WorkerScope, build: BuildFiles): Promise<void> {
  const cache = await caches.open(cacheName(build));
  await cache.addAll(build.files.map((file) => new Request(new URL(file, registration.scope), { cache: "reload" })));
}

/**
 * Forgets the other builds, but for those that a page still runs on: it fetches modules when it first needs them. While a
 * newer build is on its way, its own worker does that.
 */
export async function removeUnusedBuilds(worker: WorkerScope, build: BuildFiles): Promise<void> {
  const { caches, navigator, registration } = worker;
  const others = (await caches.keys()).filter((name) => name.startsWith(CACHE_PREFIX) && name !== cacheName(build));
  if (others.length === 0) return;
  const { held = [] } = (await navigator.locks?.query()) ?? {};
  const scripts = held.flatMap(({ name }) => (name?.startsWith(PAGE_LOCK) ? [name.slice(PAGE_LOCK.length)] : []));
  for (const name of others) {
    const cache = await caches.open(name);
    const found = await Promise.all(scripts.map((script) => cache.match(script, { ignoreVary: true })));
    if (registration.installing || registration.waiting) return;
    if (!found.some(Boolean)) await caches.delete(name);
  }
}

/** Null for what goes to the network as if there were no worker. */
export function answerRequest(worker: WorkerScope, build: BuildFiles, request: Request): Promise<Response> | null {
  const { scope } = worker.registration;
  if (request.method !== "GET" || !request.url.startsWith(scope)) return null;
  if (request.mode === "navigate") return answerPageLoad(worker, build, request);
  const { origin, pathname } = new URL(request.url);
  const isKept = build.files.some((file) => new URL(file, scope).pathname === pathname);
  const isIn = (folder: string) => `${origin}${pathname}`.startsWith(`${scope}${folder}`);
  if (isKept || isIn(BUILT_FOLDER)) return answerFile(worker, build, request);
  return isIn(FONT_FOLDER) ? answerFont(worker, build, request) : null;
}

/**
 * From the network first, so that a new build shows at once. A server that fails, or doesn't answer for a while, is no
 * network either: all of the page is here.
 */
async function answerPageLoad(worker: WorkerScope, build: BuildFiles, request: Request): Promise<Response> {
  const answer = worker.fetch(request).catch(() => Response.error());
  const inTime = await Promise.race([answer, new Promise<null>((end) => setTimeout(end, PAGE_PATIENCE_MS, null))]);
  if (inTime && inTime.type !== "error" && inTime.status < 500) return inTime;
  const cache = await worker.caches.open(cacheName(build));
  const { scope } = worker.registration;
  // Whoever comes back from a sign-in has only that page to end it.
  const page = request.url.replace(/[?#].*/, "") === `${scope}oauth` ? "oauth.html" : "./";
  return (await cache.match(new URL(page, scope), { ignoreVary: true })) ?? answer;
}

async function answerFont(worker: WorkerScope, build: BuildFiles, request: Request): Promise<Response> {
  const cache = await worker.caches.open(FONT_CACHE);
  const kept = await cache.match(request, { ignoreSearch: true, ignoreVary: true });
  if (kept) return kept;
  const answer = await answerFile(worker, build, request);
  if (answer.status === 200) void cache.put(request.url, answer.clone()).catch(() => {}); // there may be no room for it
  return answer;
}

/** From this build, or from one that an open page runs on. Module scripts ask with an origin, which servers vary by. */
async function answerFile(worker: WorkerScope, build: BuildFiles, request: Request): Promise<Response> {
  const others = (await worker.caches.keys()).filter((name) => name.startsWith(CACHE_PREFIX));
  for (const name of new Set([cacheName(build), ...others])) {
    const cache = await worker.caches.open(name);
    const kept = await cache.match(request, { ignoreSearch: true, ignoreVary: true });
    if (kept) return kept;
  }
  return worker.fetch(request);
}
