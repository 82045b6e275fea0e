/*
 * Shows a floating toolbar beside the text box being edited and carries out what is chosen there.
 * A choice goes to the session first; only when the session does not take it is the whole text box
 * changed through applyTextStyle. The bar's place comes from a loop that measures text box, layer
 * and bar on each animation frame and asks placeTextPopup when something has moved. The bar must
 * be rendered before it can be measured, so it starts out hidden.
 */
import { inPoints } from "@app/adapter/markups/styles/styleOfMarkup";
import { inkIn } from "@app/measure/floating/ink";
import type { IconName } from "@app/model/tool-registry/icons";
import { grownRect } from "@app/state/clientRects";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { ClientRect } from "@app/state/engine-access/operations/paging";
import { useStore } from "@app/state/useStore";
import { currentPalettes } from "@app/ui/panels/style/form/palettes";
import { type TextStyleFlag, textStyleFlags } from "@app/widgets/bar-controls/textChoices";
import { Icon } from "@app/widgets/Icon";
import { useEscape } from "@app/widgets/popup/escape";
import { type CSSProperties, type ReactNode, type RefObject, useEffect, useRef, useState } from "react";
import { applyTextStyle } from "../model/fontChanges";
import { frameCentreOnMarkup, isSameRect, leaderSegments, otherMarkupRects, screenRect } from "../model/screenPlaces";
import { cssFamily } from "../model/surfaceContent";
import { fontFamilyList, fontLook, fontSizeList, fontSizeText, isNearSize, type TextLook } from "../model/textLook";
import { listPlace, type PopupPlace, placeTextPopup } from "./placePopup";
import type { TextSession } from "./textSession";

interface TextStylePopupProps {
  readonly session: TextSession;
  readonly id: string;
  readonly frame: RefObject<HTMLElement | null>;
  readonly layer: Element;
}

/**
 * One state for the three lists, so opening one closes another.
 */
type OpenList = "colours" | "fonts" | "sizes" | null;

/** How the selected characters look, or the whole text. None of its controls takes the focus out of the text. */
export function TextStylePopup({ session, id, frame, layer }: TextStylePopupProps) {
  const bar = useRef<HTMLDivElement>(null);
  const place = usePopupPlace(id, frame, bar, layer);
  const [list, setList] = useState<OpenList>(null);
  // The result is not used: the call renders the bar again when the revision changes, because the
  // markup and the selected look are read straight from the session.
  useStore(session.typed, ({ revision }) => revision);
  useEscape(list !== null, () => setList(null));
  const { markup } = session;
  // This has to stay below the hooks, which React needs in the same order on each render.
  if (!markup) return null;
  // Pages are asked for by index plus one, so page 0 asks for 1. Without a reader space or a user
  // unit the unit is 1.
  const { userUnit = 1 } = engineInFront().readerSpace(markup.page + 1) ?? {};
  const stored = session.selectedLook() ?? fontLook(markup.font);
  const look = { ...stored, size: inPoints(stored.size, userUnit) };

  const change = (values: Partial<TextLook>) => {
    setList(null);
    const { size } = values;
    // The session gets the size divided by the user unit: 24 chosen at a unit of 2 arrives as 12.
    // The check for undefined keeps a colour choice from sending NaN as its size. applyTextStyle
    // below gets the number as it was chosen.
    if (session.setValues({ ...values, ...(size !== undefined && { size: size / userUnit }) })) return;
    session.keep();
    applyTextStyle(id, values);
  };
  // Where the session does not take the flag, the opposite of what the bar shows is written.
  // Unlike change, this leaves an open list open.
  const toggle = (flag: TextStyleFlag) => {
    if (session.toggleFlag(flag)) return;
    session.keep();
    applyTextStyle(id, { [flag]: !look[flag] });
  };
  const opens = (name: OpenList) => ({ isOpen: list === name, onClick: () => setList(list === name ? null : name) });
  const origin = layer.getBoundingClientRect();
  // The place is in window coordinates, so the layer's corner is taken off: x 160 in a layer that
  // starts at 50 gives left 110. Hiding by visibility keeps the bar's size measurable, which
  // display none would not.
  const style: CSSProperties = place
    ? { left: place.x - origin.left, top: place.y - origin.top, visibility: place.isSettled ? undefined : "hidden" }
    : { visibility: "hidden" };
  const lists = place && listPlace(place, screenRect(layer), GAP, LIST_HEIGHT);
  return (
    <div
      ref={bar}
      className="pop float-bar text-style-popup"
      style={{ ...style, ...(lists && { "--list-room": `${lists.room}px` }) } as CSSProperties}
      role="toolbar"
      aria-label="Text style"
      data-lists={lists?.opens}
      onMouseDown={(event) => event.preventDefault()}
    >
      {textStyleFlags.map(({ key, label, icon }) => (
        <StyleButton key={key} label={label} icon={icon} isPressed={look[key]} onClick={() => toggle(key)} />
      ))}
      <i className="divider" />
      <span className="with-list">
        <StyleButton label="Text colour" icon="freeText" mark={look.colour} {...opens("colours")} />
        {list === "colours" && (
          <List label="Text colours" className="colours">
            {currentPalettes().text.map((colour) => (
              <button
                key={colour}
                type="button"
                className="swatch"
                style={{ background: colour }}
                tabIndex={-1}
                title={colour}
                aria-label={`Text colour ${colour}`}
                aria-pressed={colour === look.colour}
                onClick={() => change({ colour })}
              />
            ))}
          </List>
        )}
      </span>
      <span className="with-list">
        <StyleButton label="Font" {...opens("fonts")}>
          <span className="family cut" style={{ fontFamily: cssFamily(look.family) }}>
            {look.family}
          </span>
        </StyleButton>
        {list === "fonts" && (
          <List label="Fonts">
            {fontFamilyList(look.family).map((family) => (
              <Choice key={family} isPressed={family === look.family} onClick={() => change({ family })}>
                <span style={{ fontFamily: cssFamily(family) }}>{family}</span>
              </Choice>
            ))}
          </List>
        )}
      </span>
      <span className="with-list">
        <StyleButton label="Font size" {...opens("sizes")}>
          <span className="number">{fontSizeText(look.size)}</span>
        </StyleButton>
        {list === "sizes" && (
          <List label="Font sizes">
            {fontSizeList(look.size).map((size) => (
              <Choice key={size} isPressed={isNearSize(size, look.size)} onClick={() => change({ size })}>
                {fontSizeText(size)} pt
              </Choice>
            ))}
          </List>
        )}
      </span>
    </div>
  );
}

interface StyleButtonProps {
  readonly label: string;
  readonly icon?: IconName;
  readonly mark?: string;
  readonly isPressed?: boolean;
  /**
   * Undefined means that the button has no list: it then gets no chevron and no aria-expanded,
   * while false gives both.
   */
  readonly isOpen?: boolean;
  readonly onClick: () => void;
  readonly children?: ReactNode;
}

/**
 * The button is out of the tab order, and the bar cancels the mouse-down that would focus it, so a
 * click leaves the caret in the text.
 */
function StyleButton({ label, icon, mark, isPressed, isOpen, onClick, children }: StyleButtonProps) {
  return (
    <button
      type="button"
      className="tbtn"
      style={mark ? ({ "--mark": mark } as CSSProperties) : undefined}
      tabIndex={-1}
      title={label}
      aria-label={label}
      aria-pressed={isPressed}
      aria-expanded={isOpen}
      onClick={onClick}
    >
      {icon && <Icon name={icon} />}
      {children}
      {isOpen !== undefined && <Icon name="chevronDown" size={12} />}
    </button>
  );
}

interface ListProps {
  readonly label: string;
  readonly className?: string;
  readonly children: ReactNode;
}

function List({ label, className = "menu", children }: ListProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a group of buttons, not of fields
    <div className={`pop ${className}`} role="group" aria-label={label}>
      {children}
    </div>
  );
}

interface ChoiceProps {
  readonly isPressed: boolean;
  readonly onClick: () => void;
  readonly children: ReactNode;
}

function Choice({ isPressed, onClick, children }: ChoiceProps) {
  return (
    <button type="button" className="choice-row" tabIndex={-1} aria-pressed={isPressed} onClick={onClick}>
      {children}
    </button>
  );
}

/** The editor's frame with the rings round it. */
const RINGS = 5;
const LIST_HEIGHT = 260;
/**
 * Pixels of the text box that must be in view, across and down, for the bar to show.
 */
const LEAST_SHOWN = 24;
const GAP = 10;
const MARGIN = 8;
/** A new text box may still be on its way to its place. */
const SETTLE_MS = 200;

type ShownPlace = PopupPlace & { readonly isSettled: boolean };

/** Follows the text box on every frame. Once it has found its side, it stays there while it can. */
function usePopupPlace(
  id: string,
  frame: RefObject<HTMLElement | null>,
  bar: RefObject<HTMLElement | null>,
  layer: Element,
): ShownPlace | null {
  const [place, setPlace] = useState<ShownPlace | null>(null);
  useEffect(() => {
    const start = performance.now();
    let last: { readonly box: ClientRect; readonly area: ClientRect; readonly size: ClientRect } | null = null;
    // The last settled place. It outlasts a text box that goes out of view, so the bar can come
    // back on the same side.
    let kept: PopupPlace | null = null;
    let isSettled = false;
    const measure = () => {
      if (!frame.current || !bar.current) return;
      const box = grownRect(screenRect(frame.current), RINGS);
      const [area, size] = [screenRect(layer), screenRect(bar.current)];
      // True at most once, as isSettled never goes back to false. A text box that does not line up
      // with its markup still settles after 200 ms.
      const settles = !isSettled && (performance.now() - start >= SETTLE_MS || frameCentreOnMarkup(id, box));
      // Only the bar's width is compared: its x and y change with each placement made here, and
      // comparing them would set off another one.
      const hasMoved =
        !last || !isSameRect(last.box, box) || !isSameRect(last.area, area) || last.size.width !== size.width;
      // Settling has to pass even when nothing moved, or a text box at rest would keep its bar
      // hidden.
      if (!hasMoved && !settles) return;
      last = { box, area, size };
      isSettled ||= settles;
      if (!isShownEnough(box, area)) {
        setPlace(null);
        return;
      }
      const leader = leaderSegments(id);
      const found = placeTextPopup({
        area,
        frame: box,
        size,
        others: otherMarkupRects(id),
        own: leader.segments,
        ownWidth: leader.width,
        keep: kept,
        gap: GAP,
        margin: MARGIN,
        // Asked only for places that are free of other markups and of the leader, and no further
        // once one without ink is found.
        ink: (rect) => inkIn(rect) > 0,
      });
      // Places found before settling are not kept, so a side that suited the text box on its way
      // does not bind it later.
      if (isSettled) kept = found;
      setPlace({ ...found, isSettled });
    };
    // Each run asks for the next frame and stores the new handle, so the cleanup cancels the one
    // that is still waiting.
    let request = requestAnimationFrame(function look() {
      measure();
      request = requestAnimationFrame(look);
    });
    return () => cancelAnimationFrame(request);
  }, [id, frame, bar, layer]);
  return place;
}

/**
 * Takes the overlap in both directions, which is negative when the two lie apart. In an area 800
 * wide, a box at x 790 with width 200 shows 10 pixels and fails the 24; a box 15 wide must be in
 * view with its full width.
 */
function isShownEnough(box: ClientRect, area: ClientRect): boolean {
  const width = Math.min(box.x + box.width, area.x + area.width) - Math.max(box.x, area.x);
  const height = Math.min(box.y + box.height, area.y + area.height) - Math.max(box.y, area.y);
  return width >= Math.min(LEAST_SHOWN, box.width) && height >= Math.min(LEAST_SHOWN, box.height);
}
