import type { FixCategory, RedactionFinding } from "@app/commands/content/redaction-check/records";

const CATEGORY_TEXTS: Readonly<Record<FixCategory, string>> = {
  metadata: "the document's properties (title, subject, author, keywords) and XMP metadata",
  scripts: "the file's scripts and actions",
  attachments: "the attached files",
  forms: "the form fields",
  bookmarks: "the bookmarks",
  hiddenText: "the hidden text on the pages",
  overlapping: "content hidden under other content",
  outsidePage: "content outside the page edges",
};

/** What repairing a finding does. */
export function fixTitle({ fix }: Pick<RedactionFinding, "fix">): string {
  switch (fix?.kind) {
    case "sanitise":
      return `Removes ${fix.cats.map((category) => CATEGORY_TEXTS[category]).join(", ")}`;
    case "reapply":
      return "Applies the redaction over this area again";
    case "markup":
      return "Takes the redacted words out of this markup's text";
    case "scrub":
      return fix.removes ? `Removes ${fix.removes}` : "Blanks the redacted words in this part of the file";
    default:
      return "";
  }
}
