/** Elements that stand on lines of their own. */
const BLOCK_TAGS: ReadonlySet<string> = new Set([
  "p",
  "div",
  "li",
  "h1",
  "h2",
  "h3",
  "h4",
  "h5",
  "h6",
  "blockquote",
  "pre",
]);

/** Elements whose content is no text of the comment. */
const SKIPPED_TAGS: ReadonlySet<string> = new Set([
  "script",
  "style",
  "head",
  "title",
  "object",
  "iframe",
  "svg",
  "math",
  "template",
  "noscript",
]);

export function isBlockTag(tag: string): boolean {
  return BLOCK_TAGS.has(tag);
}

export function isSkippedTag(tag: string): boolean {
  return SKIPPED_TAGS.has(tag);
}

/** In lower case, without its namespace prefix. */
export function tagName(name: string): string {
  return name.slice(name.lastIndexOf(":") + 1).toLowerCase();
}
