/*
 * Lets a person give pages a scale: by picking one in use or a preset, by typing one, or by taking
 * up the calibrate or viewport tool. A picked scale goes through applyScale to applyScaleChoice,
 * and the popup closes only when that reports success. A digit typed on the list or on the rows of
 * used scales swaps the list for the custom form, and onType tells the parent. The pages concerned
 * aren't passed along here: ScaleOptions edits them in a shared store, which applyScaleChoice
 * reads.
 */
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import { scaleChoices, scaleRatioText } from "@app/model/measuring/quantity-units/scaleRatios";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { closePopup } from "@app/state/namedPopup";
import { moveFocus } from "@app/widgets/arrowKeys";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Choice, openListByKey } from "@app/widgets/field/choices";
import { MenuButtonRow } from "@app/widgets/menu/Menu";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";
import { type KeyboardEvent, type ReactNode, useState } from "react";
import { applyScaleChoice } from "../scaleChoice";
import { removeViewport } from "../viewports";
import { begunScale, CustomScaleForm, type TypedScale } from "./CustomScaleForm";
import { ScaleOptions } from "./ScaleOptions";
import type { ScaleFacts } from "./useScaleFacts";

/** The menu stays open while the pages that the scale is for can't be read. */
export function applyScale(scale: DrawingScale | null): void {
  // Null takes the same path, so clearing also follows the chosen pages and not just the page in
  // view.
  if (applyScaleChoice(scale)) closePopup();
}

/**
 * Unlike applyScale, this closes the popup without waiting for any result.
 */
function takeUp(tool: ToolKind): void {
  closePopup();
  chooseTool(tool);
}

interface ScaleMenuProps extends ScaleFacts {
  /** Null when the scale that was begun is given up for one of the list. */
  readonly onType: (typed: TypedScale | null) => void;
}

export function ScaleMenu({ pageScale, viewports, onType }: ScaleMenuProps) {
  const scales = useAppStore((state) => state.scales);
  const ratios = useAppStore((state) => state.scaleRatios);
  /** What the custom scale begins with; null while there is none. */
  const [typed, setTyped] = useState<string | null>(null);
  // Labels tell these scales apart further down, as React keys, for the checked row and in the
  // lookup of `choose`, so within each list a label must stand for one scale.
  const { used, presets } = scaleChoices(pageScale, Object.values(scales));
  const choose = (value: string) => {
    const preset = presets.find(({ label }) => label === value);
    // "custom" is no preset's label, so it finds nothing and opens the form empty. A preset sets
    // null, which brings the list back in case applyScale leaves the menu open.
    setTyped(preset ? null : "");
    onType(null);
    if (preset) applyScale(preset);
  };
  // A list takes the first scale that begins with a key, and "1:50" would end at 1:1.
  const onListKey = (event: KeyboardEvent<HTMLSelectElement>) => {
    // This goes first, so that a digit or point has its default action prevented by the time
    // openListByKey gets the event.
    startTyping(event);
    openListByKey(event);
  };
  const startTyping = (event: KeyboardEvent) => {
    // Only a single digit or a point begins a scale. Named keys such as "Enter" don't match the
    // pattern, and shortcuts like Ctrl+1 are left alone.
    if (event.ctrlKey || event.metaKey || event.altKey || !/^[\d.]$/.test(event.key)) return;
    event.preventDefault();
    // The pressed key becomes the beginning of the form's text: "1" on the list opens the form
    // with "1" in it, so the first character isn't lost.
    setTyped(event.key);
    onType(begunScale(event.key));
  };
  return (
    <>
      {used.length > 0 && (
        <Rows label="Scales in use" onOtherKey={startTyping}>
          {used.map((scale) => (
            <MenuButtonRow
              key={scale.label}
              row={{
                id: scale.label,
                label: scaleRatioText(scale, ratios),
                radio: true,
                checked: scale.label === pageScale?.label,
              }}
              onPick={() => applyScale(scale)}
            />
          ))}
        </Rows>
      )}
      <Choice
        key={typed === null ? "list" : "custom"} // typing closes the open list
        label="Scale"
        value={typed === null ? "" : "custom"}
        choices={[
          { value: "", label: "Choose or type a scale", disabled: true },
          { value: "custom", label: "Custom" },
          ...presets.map(({ label }) => ({ value: label, label })),
        ]}
        onChange={choose}
        onKeyDown={onListKey}
      />
      {typed !== null && <CustomScaleForm typed={typed} onSet={applyScale} onType={onType} />}
      <ScaleOptions />
      <Rows label="Set the scale otherwise">
        <MenuButtonRow
          row={{ id: "calibrate", label: "Calibrate", icon: "calibrate" }}
          onPick={() => takeUp("calibrate")}
        />
        <MenuButtonRow
          row={{ id: "viewport", label: "Add viewport", icon: "viewport" }}
          onPick={() => takeUp("viewport")}
        />
        {pageScale && (
          <MenuButtonRow
            row={{ id: "clear", label: "Clear page scale", icon: "close" }}
            onPick={() => applyScale(null)}
          />
        )}
      </Rows>
      {viewports.length > 0 && (
        <ul className="viewports" aria-label="Viewports">
          {viewports.map(({ id, name, scaleLabel }) => (
            <li key={id}>
              <span className="cut fill" title={name}>
                {name}
              </span>
              <span className="quiet">{scaleLabel}</span>
              <BarButton small icon="trash" label={`Remove ${name}`} help="Remove" onClick={() => removeViewport(id)} />
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

interface RowsProps {
  readonly label: string;
  /**
   * Gets the keys that moveFocus didn't take. Rows without it ignore them.
   */
  readonly onOtherKey?: (event: KeyboardEvent) => void;
  readonly children: ReactNode;
}

/** Menu rows among other controls: one tab stop, arrow keys inside. */
function Rows({ label, onOtherKey, children }: RowsProps) {
  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    // Looked up anew at each key, because rows come and go with the page's scale.
    const rows = [...event.currentTarget.querySelectorAll<HTMLElement>("button")];
    if (!moveFocus(event, rows, "down")) onOtherKey?.(event);
  };
  return (
    <div
      role="menu"
      aria-label={label}
      className="menu"
      tabIndex={0}
      onKeyDown={onKeyDown}
      onFocus={({ target, currentTarget }) => {
        // Focus events bubble in React, so this also runs when a button inside gets the focus.
        // Without the comparison each arrow key would throw the focus back to the first row.
        if (target === currentTarget) currentTarget.querySelector("button")?.focus();
      }}
    >
      {children}
    </div>
  );
}
