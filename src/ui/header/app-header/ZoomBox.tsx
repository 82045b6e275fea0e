/*
 * Lets the zoom be typed, picked from a menu or changed by one step. Zoom is a factor throughout,
 * with 1 as full size, and becomes a percentage only for display and typing. Typed and preset
 * values go to the engine through setZoom, while the steps and the fitting entries run as
 * commands. The field shows the store's zoom again as soon as it loses focus, so the engine's
 * answer and not the typed text is what stays.
 */
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { closePopup, togglePopup, useIsPopupOpen } from "@app/state/namedPopup";
import { useOfDrawing } from "@app/state/useOfDrawing";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { CommandButton } from "@app/ui/menus/commands/CommandButton";
import { runCommand } from "@app/ui/menus/commands/runCommand";
import { useShortcutHints } from "@app/ui/menus/commands/shortcuts";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Menu, type MenuRow } from "@app/widgets/menu/Menu";
import { useEscape } from "@app/widgets/popup/escape";
import { clamp } from "@quorvel/core/geometry/numbers";
import { useRef, useState } from "react";
import { useIsReady } from "../useIsReady";

const ZOOM_PRESETS = [0.1, 0.25, 0.5, 0.75, 1, 1.25, 1.5, 2, 3, 4, 8];
/**
 * Limits for typed values, as factors: 5 and 3200 percent.
 */
const MIN_ZOOM = 0.05;
const MAX_ZOOM = 32;
/**
 * Enough for 3200, the largest percentage allowed. Longer input is cut, so 12345 becomes 1234.
 */
const MAX_DIGITS = 4;

/**
 * Rounds for display only: a zoom of 0.333 shows as 33 and stays 0.333 in the store.
 */
const percent = (zoom: number) => Math.round(zoom * 100);
const setZoom = (zoom: number) => callEngine("Zoom", (adapter) => adapter.setZoom(zoom));

/** The zoom to type or to pick, and the buttons for one step. */
export function ZoomBox() {
  const box = useRef<HTMLDivElement>(null);
  const isOpen = useIsPopupOpen("zoom");
  const isReady = useIsReady();
  return (
    <>
      <div ref={box} className="zoom-box">
        <ZoomField />
        <BarButton
          icon="chevronDown"
          label="Zoom options"
          opens={isOpen}
          disabled={!isReady}
          onClick={() => togglePopup("zoom")}
        />
      </div>
      {isOpen && <ZoomMenu anchor={box} />}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: whoever is writing on the sheet zooms, and writes on */}
      <span className="zoom-steps" onMouseDown={(event) => event.preventDefault()}>
        <CommandButton id="zoomOut" icon="zoomOut" disabled={!isReady} />
        <CommandButton id="zoomIn" icon="zoomIn" disabled={!isReady} />
      </span>
    </>
  );
}

/** Shows the zoom until something is typed. Only Enter takes that. */
function ZoomField() {
  // While the next drawing loads, the last percentage stands; without a drawing there is none and
  // the field is empty.
  const shown = useOfDrawing(useAppStore(({ zoom }) => percent(zoom)));
  const isReady = useIsReady();
  // Null means that nothing has been typed since the field got focus, which differs from text that
  // was deleted again: that leaves the field blank instead of bringing the zoom back.
  const [typed, setTyped] = useState<string | null>(null);
  const field = useRef<HTMLInputElement>(null);
  // A field with focus but nothing typed is covered by the input's own Escape handler, since the
  // first argument is false then.
  useEscape(typed !== null, () => field.current?.blur());
  const take = () => {
    // Typing 150 gives 1.5. Nothing typed gives 0, which is passed over below, so Enter on an
    // untouched field does not zoom. 1 gives 0.01, which is raised to 0.05.
    const wanted = Number(typed ?? 0) / 100;
    if (wanted > 0) setZoom(clamp(wanted, MIN_ZOOM, MAX_ZOOM));
    // Losing focus clears the typed text through onBlur, also when no zoom was set.
    field.current?.blur();
  };
  return (
    <>
      <input
        ref={field}
        aria-label="Zoom percent"
        inputMode="numeric"
        autoComplete="off"
        disabled={!isReady}
        value={typed ?? shown ?? ""}
        onFocus={(event) => event.target.select()}
        onChange={(event) => setTyped(event.target.value.replace(/\D/g, "").slice(0, MAX_DIGITS))}
        onBlur={() => setTyped(null)}
        onKeyDown={({ key }) => {
          if (key === "Enter") take();
          if (key === "Escape") field.current?.blur();
        }}
      />
      <span className="quiet" aria-hidden="true">
        %
      </span>
    </>
  );
}

function ZoomMenu({ anchor }: { readonly anchor: React.RefObject<HTMLElement | null> }) {
  const hasSelection = useAppStore(({ selection }) => selection.length > 0);
  const isMarquee = useViewerStore(({ marquee }) => marquee);
  const { key: keyOf } = useShortcutHints();
  const rows: readonly MenuRow[] = [
    { id: "fitWidth", label: "Fit width", icon: "fitWidth", hint: keyOf("fitWidth") },
    { id: "fitPage", label: "Fit page", icon: "fitPage", hint: keyOf("fitPage") },
    { id: "marquee", label: "Marquee zoom", icon: "marqueeZoom", hint: keyOf("marquee"), checked: isMarquee },
    {
      id: "zoomSelection",
      label: "Zoom to selection",
      icon: "zoomSelection",
      hint: keyOf("zoomSelection"),
      disabled: !hasSelection,
    },
    "separator",
    ...ZOOM_PRESETS.map((zoom) => ({ id: String(zoom), label: `${percent(zoom)}%` })),
  ];
  const pick = (id: string) => {
    // Preset rows have the factor as their id, such as "0.25". An id that matches no preset is
    // that of a command, such as "fitWidth".
    const preset = ZOOM_PRESETS.find((zoom) => String(zoom) === id);
    if (preset === undefined) runCommand(id);
    else setZoom(preset);
  };
  return <Menu label="Zoom options" rows={rows} onPick={pick} onClose={closePopup} anchor={anchor} />;
}
