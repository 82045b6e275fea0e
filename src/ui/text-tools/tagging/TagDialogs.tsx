/*
 * Shows one tagging dialog at a time: reading order for "order", the accessibility check for
 * another open value, nothing for null.
 */
import "./tagging.css";
import { tagDialog } from "@app/commands/document-tools/commands/toolDialogs";
import { useOpenDialog } from "@app/state/useOpenDialog";
import { AccessibilityDialog } from "./AccessibilityDialog";
import { ReadingOrderDialog } from "./ReadingOrderDialog";

export function TagDialogs() {
  const open = useOpenDialog(tagDialog);
  if (open === null) return null;
  return open === "order" ? <ReadingOrderDialog /> : <AccessibilityDialog />;
}
