import type { LinkTarget } from "@quorvel/core/links/linkRecord";

/** The session server, as someone who is signed in there reaches it. */
export interface ChestServer {
  readonly address: string;
  readonly headers: Readonly<Record<string, string>>;
}

/** What the tool chest needs of others. Each fills its member when it starts; it does without one that is missing. */
export const chestHooks: {
  /** Filled by the page frame: links the place that markups take up. */
  addLinkOver?: (ids: readonly string[], target: LinkTarget) => string | null;
  /** Filled by the live sessions; null while nobody is signed in. */
  server?: () => ChestServer | null;
} = {};
