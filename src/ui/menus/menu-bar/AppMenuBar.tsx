import "./menuBar.css";
import { navigateHub, useHubStore } from "@app/adapter/models/hubStore";
import { showsDrawing } from "@app/model/hub/routes";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { BrandMark } from "@app/ui/header/app-header/BrandMark";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { attempt } from "../attempt";
import { CommandSearch } from "../command-search/CommandSearch";
import { MarkedLabel } from "./AppMenuRow";
import type { BarDialog } from "./appMenus";
import * as features from "./features";
import type { AppMenu } from "./menuEntry";
import { OpenMenu } from "./OpenMenu";
import { useAppMenus } from "./useAppMenus";
import { useMenuBar } from "./useMenuBar";

interface OpenSettings {
  readonly tab: string;
  /** The label of the setting that gets the focus. */
  readonly focus?: string;
}

/** The bar at the top of the window: Home, the menus, and the drawing's name. The rest of it drags the window. */
export function AppMenuBar() {
  const [settings, setSettings] = useState<OpenSettings | null>(null);
  const [dialog, setDialog] = useState<BarDialog | null>(null);
  const xfdfPicker = useRef<HTMLInputElement>(null);
  const menus = useAppMenus({
    openSettings: (tab) => setSettings({ tab }),
    openDialog: setDialog,
    pickXfdf: () => xfdfPicker.current?.click(),
  });
  useEffect(() => {
    const openSettings = () => setSettings({ tab: "general" });
    window.addEventListener("quorvel:open-settings", openSettings);
    return () => window.removeEventListener("quorvel:open-settings", openSettings);
  }, []);

  const shell = window.quorvelDesktop?.info;
  const closeDialog = () => setDialog(null);
  return (
    <header className="appbar" data-platform={shell?.platform ?? "web"} data-frame={shell?.frame}>
      <HomeButton />
      <MenuBar menus={menus} />
      <DrawingName />
      <input
        ref={xfdfPicker}
        type="file"
        id="load-xfdf"
        accept=".xfdf,application/vnd.adobe.xfdf,application/xml,text/xml"
        hidden
        onChange={({ currentTarget }) => loadPickedXfdf(currentTarget)}
      />
      {createPortal(
        <>
          {settings && <features.SettingsDialog {...settings} onClose={() => setSettings(null)} />}
          {dialog === "docProps" && <features.DocumentPropertiesDialog onClose={closeDialog} />}
          {dialog === "destinations" && <features.DestinationsDialog onClose={closeDialog} />}
          {dialog === "importTakeoff" && <features.TakeoffImportDialog onClose={closeDialog} />}
          <CommandSearch menus={menus} onOpenSetting={(tab, focus) => setSettings({ tab, focus })} />
        </>,
        dialogLayer(),
      )}
    </header>
  );
}

function loadPickedXfdf(picker: HTMLInputElement): void {
  const [file] = picker.files ?? [];
  picker.value = ""; // so that the same file can be picked again
  if (file) attempt("Loading markups", () => features.loadXfdfFile(file));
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
