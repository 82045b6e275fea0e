/*
 * Shows the menu button of the document tools, with a mark beside it while steps are recorded. The
 * rows come from useDocumentTools, and a picked id is looked up in the same two lists to open its
 * tool. Opening the menu also reloads the action lists and, with a drawing ready, looks for pages
 * without text, which the hint below the rows is about.
 */
import { reloadActionLists } from "@app/commands/document-tools/action-lists/actionLists";
import { useStepRecorder } from "@app/commands/document-tools/action-lists/recorder";
import { findPagesWithoutText, knownPagesWithoutText, noTextHint } from "@app/commands/ocr/ocrPages";
import { ocrStore } from "@app/commands/ocr/ocrStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useStore } from "@app/state/useStore";
import { MenuButton } from "@app/widgets/menu/MenuButton";
import { type OfferedTool, useDocumentTools } from "./useDocumentTools";
import "./documentToolsButton.css";

/** Opens the menu of all that can be done to a drawing as a whole, or to files. */
export function DocumentToolsButton() {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const pageCount = useAppStore(({ doc }) => doc.pages.length);
  // Until there is a list in the store, an empty one stands in for it.
  const hint = noTextHint(useStore(ocrStore, knownPagesWithoutText) ?? [], pageCount);
  const { recording } = useStepRecorder();
  const { catalogue, own } = useDocumentTools();
  // A reason in why both disables the row and takes the place of its help text.
  const rowOf = ({ id, label, icon, help, why }: OfferedTool) => ({
    id,
    label,
    icon,
    help: why ?? help,
    disabled: why !== null,
  });
  return (
    <span className="document-tools-button">
      <MenuButton
        icon="documentTools"
        label="Document tools"
        rows={[
          ...catalogue.map(rowOf),
          "separator",
          ...own.map(rowOf),
          ...(isReady && hint ? [{ heading: hint }] : []),
        ]}
        onOpen={() => {
          reloadActionLists();
          // Not awaited, so the menu does not wait for the search.
          if (isReady) void findPagesWithoutText();
        }}
        onPick={(id) => [...catalogue, ...own].find((tool) => tool.id === id)?.open()}
      />
      {recording && <span className="recording" title="Recording steps" />}
    </span>
  );
}
