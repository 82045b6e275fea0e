import type { SanitiseCategory } from "@quorvel/editing/pages/hidden-information/sanitise/sanitise";

/** What people call each kind of hidden information. */
export const SANITISE_LABELS: Readonly<Record<SanitiseCategory, string>> = {
  metadata: "Metadata",
  layers: "Hidden layers",
  markups: "Comments and markups",
  attachments: "Attachments",
  scripts: "Scripts and actions",
  forms: "Form fields",
  bookmarks: "Bookmarks",
  links: "Links",
  hiddenText: "Hidden text",
  overlapping: "Objects under a filled box",
  outsidePage: "Text outside the page",
};
