/**
 * Whether the page reaches servers: the window of the desktop application lets no request through. Whatever needs one
 * isn't offered there.
 */
export function reachesServers(): boolean {
  return !globalThis.window?.quorvelDesktop;
}
