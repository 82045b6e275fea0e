/**
 * What the interface has a name for, but can't do. It is not shown anywhere: no menu, no ribbon tab, no row of
 * tools, no search result. Whoever brings something to life takes its line out here, and nothing else.
 *
 * Ids are those of commands and menu entries; "tool:", "ribbon:", "panel:" and "document:" stand before the ids of
 * tools, ribbon tabs, side panels and document tools.
 */
const NOT_YET_OFFERED: ReadonlySet<string> = new Set([]);

/** Whether something is there for people to use: it decides for every place that shows commands. */
export function isOffered(id: string): boolean {
  return !NOT_YET_OFFERED.has(id);
}
