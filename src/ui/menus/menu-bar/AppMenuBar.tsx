import "./menuBar.css";
import { showsDrawing } from "@app/model/hub/routes";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { navigateHub, useHubStore } from "@app/state/hubStore";
import { useOpenDialog } from "@app/state/useOpenDialog";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { later } from "@app/widgets/late-views/later";
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { CommandSearch } from "../command-search/CommandSearch";
import { MarkedLabel } from "./AppMenuRow";
import { BrandMark } from "./BrandMark";
import { barDialog, openSettings, settingsDialog } from "./barDialogs";
import type { AppMenu } from "./menuEntry";
import { OpenMenu } from "./OpenMenu";
import { useAppMenus } from "./useAppMenus";
import { useMenuBar } from "./useMenuBar";

// Each is fetched when it is first opened.
const SettingsDialog = later(
  async () => (await import("../../settings/settings-dialog/SettingsDialog")).SettingsDialog,
);
const DocumentPropertiesDialog = later(
  async () => (await import("../document-dialogs/DocumentPropertiesDialog")).DocumentPropertiesDialog,
);
const DestinationsDialog = later(
  async () => (await import("../document-dialogs/DestinationsDialog")).DestinationsDialog,
);
const TakeoffImportDialog = later(
  async () => (await import("@app/measure/takeoff-import/dialog/TakeoffImportDialog")).TakeoffImportDialog,
);

/** The bar at the top of the window: Home, the menus, and the drawing's name. The rest of it drags the window. */
export function AppMenuBar() {
  const settings = useOpenDialog(settingsDialog);
  const dialog = useOpenDialog(barDialog);
  const menus = useAppMenus();
  useEffect(() => {
    const openGeneral = () => openSettings("general");
    window.addEventListener("quorvel:open-settings", openGeneral);
    return () => window.removeEventListener("quorvel:open-settings", openGeneral);
  }, []);

  const shell = window.quorvelDesktop?.info;
  const closeDialog = () => barDialog.show(null);
  return (
    <header className="appbar" data-platform={shell?.platform ?? "web"} data-frame={shell?.frame}>
      <HomeButton />
      <MenuBar menus={menus} />
      <DrawingName />
      {createPortal(
        <>
          {settings && <SettingsDialog {...settings} onClose={() => settingsDialog.show(null)} />}
          {dialog === "docProps" && <DocumentPropertiesDialog onClose={closeDialog} />}
          {dialog === "destinations" && <DestinationsDialog onClose={closeDialog} />}
          {dialog === "importTakeoff" && <TakeoffImportDialog onClose={closeDialog} />}
          <CommandSearch menus={menus} />
        </>,
        dialogLayer(),
      )}
    </header>
  );
}

function HomeButton() {
  const isHome = useHubStore(({ route }) => !showsDrawing(route));
  return (
    <button
      type="button"
      className="tbtn home"
      aria-label="Home"
      title="Home"
      aria-current={isHome ? "page" : undefined}
      onClick={() => navigateHub({ view: "home" })}
    >
      <BrandMark />
    </button>
  );
}

function DrawingName() {
  const { name, phase } = useAppStore(({ doc }) => doc);
  const isUnsaved = useAppStore(({ dirty }) => dirty);
  const isInFront = useHubStore(({ route }) => route.view === "viewer");
  if (!name) return null;
  const unsavedMark = isUnsaved && (
    <i className="unsaved" role="img" aria-label="Unsaved changes" title="Unsaved changes" />
  );
  if (isInFront || phase !== "ready") {
    return (
      <h1 className="name" title={name}>
        <span className="cut">{name}</span>
        {unsavedMark}
      </h1>
    );
  }
  return (
    <button type="button" className="name" title={`Back to ${name}`} onClick={() => navigateHub({ view: "viewer" })}>
      <span className="cut">{name}</span>
      {unsavedMark}
      <span className="back">Back to drawing</span>
    </button>
  );
}

function MenuBar({ menus }: { readonly menus: readonly AppMenu[] }) {
  const bar = useRef<HTMLDivElement>(null);
  const { state, onStep, onKeyDown, pressButton, hoverButton } = useMenuBar(menus, bar);
  const { open, item, bar: focused, keys } = state;
  const tabStop = focused ?? open ?? 0;
  return (
    <>
      <div ref={bar} role="menubar" aria-label="Application" className={keys ? "with-letters" : undefined}>
        {menus.map(({ label }, at) => (
          <TopButton
            key={label}
            label={label}
            isOpen={at === open}
            isTabStop={at === tabStop}
            hasFocus={at === focused || (at === open && item < 0)}
            onKeyDown={onKeyDown}
            onPress={() => pressButton(at)}
            onHover={() => hoverButton(at)}
          />
        ))}
      </div>
      {open !== null &&
        createPortal(
          // biome-ignore lint/a11y/noStaticElementInteractions: it only listens to the keys of the menus' rows
          <div onKeyDown={onKeyDown}>
            <OpenMenu key={open} menu={menus[open]!} state={state} bar={bar} onStep={onStep} />
          </div>,
          dialogLayer(),
        )}
    </>
  );
}

interface TopButtonProps {
  readonly label: string;
  readonly isOpen: boolean;
  readonly isTabStop: boolean;
  readonly hasFocus: boolean;
  readonly onKeyDown: (event: KeyboardEvent) => void;
  readonly onPress: () => void;
  readonly onHover: () => void;
}

function TopButton({ label, isOpen, isTabStop, hasFocus, onKeyDown, onPress, onHover }: TopButtonProps) {
  const ref = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => {
    if (hasFocus) ref.current?.focus();
  }, [hasFocus]);
  return (
    <button
      ref={ref}
      type="button"
      role="menuitem"
      aria-haspopup="menu"
      aria-expanded={isOpen}
      tabIndex={isTabStop ? 0 : -1}
      onKeyDown={onKeyDown}
      onClick={onFirstClick(onPress)}
      onPointerEnter={onHover}
    >
      <MarkedLabel label={label} />
    </button>
  );
}

/** The element at the end of the page that open menus and the bar's dialogs stand in. */
function dialogLayer(): HTMLElement {
  const found = document.getElementById("dialog-layer");
  if (found) return found;
  const layer = document.createElement("section");
  layer.id = "dialog-layer";
  layer.ariaLabel = "Menus and dialogs";
  layer.className = "dialog-layer";
  layer.dataset.dialogLayer = "";
  document.body.append(layer);
  return layer;
}
