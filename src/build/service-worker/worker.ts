/**
 * Keeps the files of this build in the browser, so that the application opens without a network. Drawings, servers and
 * other origins are none of its business. The build step writes the version and the files into it.
 */
import { answerRequest, type BuildFiles, installBuild, removeUnusedBuilds, type WorkerScope } from "./shellCache";

declare const BUILD_VERSION: string;
declare const BUILD_FILES: readonly string[];

interface WaitingEvent extends Event {
  waitUntil(work: Promise<unknown>): void;
}
interface FetchEvent extends WaitingEvent {
  readonly request: Request;
  respondWith(answer: Promise<Response>): void;
}
interface ServiceWorkerScope extends WorkerScope {
  skipWaiting(): Promise<void>;
  readonly clients: { claim(): Promise<void> };
  addEventListener(type: "install" | "activate", listener: (event: WaitingEvent) => void): void;
  addEventListener(type: "fetch", listener: (event: FetchEvent) => void): void;
}

const scope = self as unknown as ServiceWorkerScope;
const build: BuildFiles = { version: BUILD_VERSION, files: BUILD_FILES };

scope.addEventListener("install", (event) => {
  event.waitUntil(installBuild(scope, build).then(() => scope.skipWaiting()));
});
scope.addEventListener("activate", (event) => {
  event.waitUntil(removeUnusedBuilds(scope, build).then(() => scope.clients.claim()));
});
scope.addEventListener("fetch", (event) => {
  const answer = answerRequest(scope, build, event.request);
  if (answer) event.respondWith(answer);
  if (event.request.mode === "navigate") event.waitUntil(removeUnusedBuilds(scope, build));
});
