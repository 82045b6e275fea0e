/*
 * Draws the row of fill and sign buttons from three stores and keeps no state of its own. A click
 * calls a tool function or opens a panel, and the pressed look follows once a store has changed.
 * The text tool is read from the app store, while marks and pictures are read from the fill store.
 */
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import type { IconName } from "@app/model/tool-registry/icons";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { showRightPanel } from "@app/state/sidePanels";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { useForms } from "../formsStore";
import type { SignatureRole } from "../picture-signatures/drawnSignatures";
import { type FillMark, useFill } from "./fillStore";
import { askForSignature, chooseFillMark, disarm } from "./fillTools";

/**
 * The buttons appear in this order. `mark` is also the React key, so a mark may be listed only
 * once.
 */
const MARKS: readonly { readonly mark: FillMark; readonly label: string; readonly icon: IconName }[] = [
  { mark: "check", label: "Check mark", icon: "check" },
  { mark: "cross", label: "Cross mark", icon: "close" },
  { mark: "dot", label: "Dot mark", icon: "dot" },
  { mark: "date", label: "Date", icon: "calendar" },
];

/** The tools of the Fill and Sign tab. */
export function FillAndSignBar() {
  const tool = useFill((state) => state.tool);
  // The text button is a switch: pressed while writing, it goes back to the "select" tool.
  const isWriting = useAppStore((state) => state.tool === "freeText");
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  // This and the next line read the same field, so at most one of the two panel buttons is
  // pressed.
  const hasPanel = useAppStore(({ panels }) => panels.right === "forms");
  const hasSignatures = useAppStore(({ panels }) => panels.right === "signatures");
  // The button for form fields is left out altogether for a document without any, where the others
  // are only disabled until the document is ready.
  const hasFields = useForms(({ model }) => model !== null && model.fields.length > 0);
  const sign = (role: SignatureRole) => {
    // Pressing the role that is already in hand puts it down. With a signature in hand, the button
    // for initials asks for initials instead.
    if (tool?.kind === "picture" && tool.role === role) disarm();
    else askForSignature({ role, purpose: "place" });
  };
  return (
    <>
      <BarButton
        icon="freeText"
        label="Text"
        pressed={isWriting}
        disabled={!isReady}
        onClick={() => chooseTool(isWriting ? "select" : "freeText")}
      />
      {MARKS.map(({ mark, label, icon }) => (
        <BarButton
          key={mark}
          icon={icon}
          label={label}
          pressed={tool?.kind === "mark" && tool.mark === mark}
          disabled={!isReady}
          onClick={() => chooseFillMark(mark)}
        />
      ))}
      <i className="divider" />
      <BarButton
        icon="signature"
        label="Signature"
        word="Signature"
        pressed={tool?.kind === "picture" && tool.role === "signature"}
        disabled={!isReady}
        onClick={() => sign("signature")}
      />
      <BarButton
        icon="ink"
        label="Initials"
        word="Initials"
        pressed={tool?.kind === "picture" && tool.role === "initials"}
        disabled={!isReady}
        onClick={() => sign("initials")}
      />
      <i className="divider" />
      <BarButton
        icon="lock"
        label="Signatures"
        word="Signatures"
        pressed={hasSignatures}
        disabled={!isReady}
        onClick={() => showRightPanel("signatures", true)}
      />
      {hasFields && (
        <BarButton
          icon="forms"
          label="Form fields"
          word="Form fields"
          pressed={hasPanel}
          onClick={() => showRightPanel("forms", true)}
        />
      )}
    </>
  );
}
