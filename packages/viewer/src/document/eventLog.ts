const MAX_ENTRIES = 400;

/** Notes an event with its time, when whoever looks into a drawing has put a list there for it. */
export function logEvent(list: "__rendererLog" | "__coarseLog", text: string): void {
  const entries = (globalThis as { [name: string]: unknown })[list];
  if (Array.isArray(entries) && entries.length < MAX_ENTRIES) entries.push(`${Math.round(performance.now())} ${text}`);
}
