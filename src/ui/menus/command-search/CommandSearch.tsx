/*
 * Mounts the command search only while the viewer store's `dialog` is "commands", so each opening
 * starts with an empty field, and leaves the dialog's code to a dynamic import.
 */
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { later } from "@app/widgets/late-views/later";
import type { CommandSearchProps } from "./CommandSearchDialog";

const CommandSearchDialog = later<CommandSearchProps>(async () => {
  return (await import("./CommandSearchDialog")).CommandSearchDialog;
});

/** Shows the command search while it is asked for. */
export function CommandSearch(props: CommandSearchProps) {
  const isOpen = useViewerStore(({ dialog }) => dialog === "commands");
  return isOpen ? <CommandSearchDialog {...props} /> : null;
}
