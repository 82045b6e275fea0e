/*
 * Keeps which menu is open and whether the bar is being walked by keys, and turns key, pointer and
 * window events into changes of that state. Keys go through `pressKey`, whose step `onStep`
 * carries out: show another state, or close, give the focus back and perhaps run an entry.
 * Listeners on the window add Alt, Alt with a letter, presses elsewhere and the event of the help
 * guides. The focus to return to is noted once, when the bar turns active.
 */
import { holdKeys } from "@app/state/typeAhead";
import { useEscape } from "@app/widgets/popup/escape";
import { keepFromDrawing } from "@app/widgets/popup/useDismiss";
import { isModalOpen } from "@app/widgets/view-aids/dialogFocus";
import {
  type KeyboardEvent as ReactKeyboardEvent,
  type RefObject,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from "react";
import { attemptThenPassKeys } from "../attempt";
import {
  CLOSED,
  type MenuBarState,
  type MenuStep,
  menuOfLetter,
  openByKey,
  openByPointer,
  pressKey,
} from "./menuBarState";
import { type AppMenu, parseAccelerator } from "./menuEntry";

/** What takes hold of the bar once the Tab key has brought the focus to its first button. */
const ENTERING_KEYS = ["ArrowRight", "ArrowLeft", "ArrowDown", "Enter", " "];

interface MenuBarControl {
  readonly state: MenuBarState;
  readonly onStep: (step: MenuStep | null) => void;
  readonly onKeyDown: (event: ReactKeyboardEvent) => void;
  readonly pressButton: (menu: number) => void;
  readonly hoverButton: (menu: number) => void;
}

/** Drives the menus: by pointer and keys, by Alt, and by the help guides. `elements` are the bar and its open menus. */
export function useMenuBar(menus: readonly AppMenu[], bar: RefObject<HTMLElement | null>): MenuBarControl {
  const [state, setState] = useState(CLOSED);
  /** What had the focus before the bar took it. */
  const before = useRef<Element | null>(null);
  const isActive = state.open !== null || state.bar !== null;

  const show = (next: MenuBarState) => {
    // Noted only on the way in: once the menus are active, the focus may be on one of their own
    // buttons or rows, which would be gone or wrong as a place to return to.
    if (!isActive) before.current = document.activeElement;
    setState(next);
  };
  const leave = () => {
    setState(CLOSED);
    const element = before.current;
    // The element may have been removed while a menu was open; then whatever has the focus just
    // loses it.
    if (element instanceof HTMLElement && element !== document.body && element.isConnected) {
      element.focus({ preventScroll: true });
    } else if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  };
  const onStep = (step: MenuStep | null) => {
    if (step?.kind === "show") show(step.state);
    else if (step) leave();
    if (step?.kind !== "run") return;
    const { label, run } = step.entry;
    if (!run) return;
    const passKeys = holdKeys(); // the browser lets keys go before the timer
    // The focus is back by then, so that a dialog which opens can take it.
    setTimeout(() => attemptThenPassKeys(parseAccelerator(label).text.replace(/\.\.\.$/, ""), run, passKeys));
  };

  useEscape(isActive, () => onStep(pressKey(state, menus, "Escape")));
  useWindowListeners({
    isActive,
    isInside: (target) =>
      target instanceof Element && (bar.current?.contains(target) || target.closest(".app-menu") !== null),
    close: () => setState(CLOSED),
    leave,
    toggleBar: () => (isActive ? leave() : show({ ...CLOSED, bar: 0, keys: true })),
    openLetter(letter) {
      // Letters are looked up only while no menu is open; otherwise -1 reports the key as not
      // taken, and it goes on to the open menu.
      const menu = state.open === null ? menuOfLetter(menus, letter) : -1;
      if (menu >= 0) show(openByKey(menus, menu));
      return menu >= 0;
    },
    openNamed(name) {
      // Compared without marks, so "File" finds a label "&File". A name no menu has closes the
      // menus.
      const menu = menus.findIndex(({ label }) => parseAccelerator(label).text === name);
      if (menu >= 0) show(openByPointer(menu));
      else setState(CLOSED);
    },
  });

  return {
    state,
    onStep,
    onKeyDown(event) {
      if (event.ctrlKey || event.metaKey || event.key === "Alt") return;
      if (!isActive && !ENTERING_KEYS.includes(event.key)) return;
      // Alt with a character belongs to the window's listener, which has had it first in the
      // capture phase.
      if (event.altKey && event.key.length === 1) return;
      // After Alt, `before` lies outside the bar and Tab is a key like others; here it is a button
      // of the bar itself, so the browser's own Tab must go through.
      if (event.key === "Tab" && state.open === null && bar.current?.contains(before.current)) {
        setState(CLOSED); // the Tab key brought the focus here, and takes it on
        return;
      }
      const step = pressKey(state, menus, event.key);
      // Also for keys without a step: while the menus are active, handlers further up don't get
      // them.
      event.stopPropagation();
      if (!step) return;
      event.preventDefault();
      onStep(step);
    },
    pressButton: (menu) => show(state.open === menu ? CLOSED : openByPointer(menu)),
    hoverButton(menu) {
      // Hovering moves from one open menu to another but opens none by itself.
      if (state.open !== null && state.open !== menu) show(openByPointer(menu, state.keys));
    },
  };
}

interface WindowActions {
  readonly isActive: boolean;
  readonly isInside: (target: EventTarget | null) => boolean;
  readonly close: () => void;
  /** Closes, and gives the focus back. */
  readonly leave: () => void;
  readonly toggleBar: () => void;
  /** True when a menu has this letter. */
  readonly openLetter: (letter: string) => boolean;
  readonly openNamed: (menu: unknown) => void;
}

function useWindowListeners(actions: WindowActions): void {
  /** Alt is down, and nothing else happened since. */
  const isAltAlone = useRef(false);
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const { key, altKey, ctrlKey, metaKey, shiftKey, repeat } = event;
    const isPlain = !ctrlKey && !metaKey && !shiftKey;
    // A held Alt repeats, and would set the flag again after a pointer press had cleared it.
    if (key === "Alt" && repeat) return;
    isAltAlone.current = key === "Alt" && isPlain && !isModalOpen();
    if (actions.isActive && (ctrlKey || metaKey) && key.length === 1) actions.leave(); // for what the shortcut does
    // `openLetter` stands last because it already opens the menu when it finds one.
    if (!altKey || !isPlain || key.length !== 1 || isModalOpen() || !actions.openLetter(key)) return;
    event.preventDefault();
    event.stopPropagation();
  });
  const onKeyUp = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== "Alt" || !isAltAlone.current) return;
    isAltAlone.current = false;
    event.preventDefault();
    actions.toggleBar();
  });
  const onPress = useEffectEvent((event: PointerEvent) => {
    isAltAlone.current = false;
    if (!actions.isActive || actions.isInside(event.target)) return;
    keepFromDrawing(event);
    // The press moves the focus itself, so it isn't given back here.
    actions.close();
  });
  const onHelp = useEffectEvent((event: Event) => actions.openNamed((event as CustomEvent<unknown>).detail));
  // Registered once; the effect events see the newest `actions` at each call.
  useEffect(() => {
    const listeners = new AbortController();
    const { signal } = listeners;
    const forgetAlt = () => {
      isAltAlone.current = false;
    };
    window.addEventListener("keydown", (event) => onKeyDown(event), { signal, capture: true });
    window.addEventListener("keyup", (event) => onKeyUp(event), { signal, capture: true });
    window.addEventListener("pointerdown", (event) => onPress(event), { signal, capture: true });
    // When Alt is let go in another window, no keyup arrives here to clear the flag.
    window.addEventListener("blur", forgetAlt, { signal });
    window.addEventListener("quorvel:help-menu", (event) => onHelp(event), { signal });
    return () => listeners.abort();
  }, []);
}
