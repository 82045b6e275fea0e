/*
 * Draws the bar for designing a form: a toggle for each kind that can be drawn, buttons that
 * duplicate or delete the chosen fields, and one that opens the forms panel. What is pressed or
 * disabled comes from the design store and the app store. Clicks change those stores or start a
 * design command, and the bar follows from the new state.
 */
import type { IconName } from "@app/model/tool-registry/icons";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { showRightPanel } from "@app/state/sidePanels";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import type { DrawnKind } from "@quorvel/forms/fields/model/formDesign";
import { duplicateFields, removeFields } from "./designCommands";
import { formFieldKinds, setCreateKind, useDesign } from "./designStore";

/**
 * The Record type makes the compiler ask for an icon as soon as DrawnKind gains a kind.
 */
const ICONS: Readonly<Record<DrawnKind, IconName>> = {
  ...{ text: "fieldText", checkbox: "fieldCheck", radio: "dot" },
  ...{ dropdown: "fieldDropdown", list: "fieldList", signature: "signature" },
};

interface FormsToolbarProps {
  /** The key of a command as shown; nothing when it has none. */
  readonly keyOf: (commandId: string) => string | undefined;
}

/** The tools of the Forms tab: each kind of field is drawn on the sheet. */
export function FormsToolbar({ keyOf }: FormsToolbarProps) {
  // The whole state is taken, so any change of it draws the bar again.
  const { isEditing, createKind, selected } = useDesign((state) => state);
  const hasPanel = useAppStore(({ panels }) => panels.right === "forms");
  // The panel needs just a ready drawing, while the kinds above need the design to be going on.
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  return (
    <>
      {formFieldKinds.map(({ kind, label }) => (
        <BarButton
          key={kind}
          icon={ICONS[kind]}
          label={label}
          pressed={kind === createKind}
          disabled={!isEditing}
          onClick={() => setCreateKind(kind)}
        />
      ))}
      <i className="divider" />
      <BarButton
        icon="copy"
        label="Duplicate field"
        shortcut={keyOf("duplicate")}
        disabled={selected.length === 0}
        onClick={() => void duplicateFields()}
      />
      <BarButton
        icon="trash"
        label="Delete field"
        shortcut={keyOf("delete")}
        disabled={selected.length === 0}
        onClick={() => void removeFields()}
      />
      <i className="divider" />
      <BarButton
        icon="forms"
        label="Form fields"
        word="Form fields"
        pressed={hasPanel}
        disabled={!isReady}
        onClick={() => showRightPanel("forms", true)}
      />
    </>
  );
}
