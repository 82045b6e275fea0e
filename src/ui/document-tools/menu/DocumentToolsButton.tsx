import { findPagesWithoutText, noTextHint } from "@app/commands/ocr/ocrPages";
import { ocrStore } from "@app/commands/ocr/ocrStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { useStore } from "@app/state/useStore";
import { MenuButton } from "@app/widgets/menu";
import { documentTools, toolsWithoutDocument } from "../catalogue";

/** Opens the menu of all that can be done to a drawing as a whole, or to files. */
export function DocumentToolsButton() {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const pageCount = useAppStore(({ doc }) => doc.pages.length);
  const hint = noTextHint(useStore(ocrStore, ({ noText }) => noText) ?? [], pageCount);
  return (
    <MenuButton
      icon="documentTools"
      label="Document tools"
      rows={[
        ...documentTools.map(({ id, label, icon }) => {
          return { id, label, icon, disabled: isBusy || !(isReady || toolsWithoutDocument.has(id)) };
        }),
        ...(isReady && hint ? [{ heading: hint }] : []),
      ]}
      onOpen={() => void (isReady && findPagesWithoutText())}
      onPick={(picked) => documentTools.find(({ id }) => id === picked)?.open()}
    />
  );
}
