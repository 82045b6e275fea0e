import "./tabsBar.css";
import { useSessionDrawings } from "@app/collab/session/client/forPanels";
import { activate as activateTab, close as closeTab, move as moveTab } from "@app/drawings/tabs/drawingTabs";
import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { awaitsDrafts } from "@app/state/engine-access/hooks/adapterHooks";
import { newDrawing } from "@app/state/newDrawing";
import { useStore } from "@app/state/useStore";
import { type DrawingTab, tabDisplayNames, tabsThatFit } from "@app/state/viewer-store/tabList";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { moveFocus } from "@app/widgets/arrowKeys";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { FileName } from "@app/widgets/FileName";
import { Icon } from "@app/widgets/Icon";
import { MenuButton } from "@app/widgets/menu/MenuButton";
import { type KeyboardEvent, type RefObject, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";

const TAB_WIDTH = 190;
/** Kept free for the button that lists the tabs without room. */
const MORE_WIDTH = 48;
const FIRST_WIDTH = 1200;

/** The open drawings, from two on. A single one is shown when another failed to open: there is no other way back. */
export function TabsBar() {
  const opening = useStore(newDrawing, ({ isOpening }) => (isOpening ? 1 : 0));
  const hidden = useAppStore(({ doc }) => (doc.phase === "error" ? 0 : 1));
  const isShown = useViewerStore(({ tabs, presentation }) => tabs.tabs.length + opening > hidden && !presentation);
  return isShown ? <OpenDrawings /> : null;
}

function OpenDrawings() {
  const list = useViewerStore(({ tabs }) => tabs);
  useAppStore(({ areMarkupsAwaited }) => areMarkupsAwaited); // then a drawing's drafts are laid over it, or are no news
  const isShared = useSessionDrawings();
  const bar = useRef<HTMLElement>(null);
  const width = useInnerWidth(bar);
  const [dragged, setDragged] = useState<string | null>(null);
  const names = tabDisplayNames(list.tabs);
  const { shown, hidden } = tabsThatFit(list, width - MORE_WIDTH, TAB_WIDTH);

  const drop = (target: DrawingTab) => {
    const from = list.tabs.findIndex(({ id }) => id === dragged);
    if (from >= 0) moveTab(from, list.tabs.indexOf(target));
    setDragged(null);
  };
  const focusNeighbour = (event: KeyboardEvent) => {
    moveFocus(event, [...bar.current!.querySelectorAll<HTMLElement>("[role='tab']")], "across");
  };
  return (
    <section ref={bar} className="tabs-bar" aria-label="Open drawings">
      {/* It owns the tabs alone: the buttons that close them are no tabs, and stand beside them. */}
      <div role="tablist" aria-label="Open drawings" aria-owns={shown.map(({ id }) => tabId(id)).join(" ")} />
      {shown.map((tab) => (
        <TabView
          key={tab.id}
          tab={tab}
          name={names.get(tab.id)!}
          isActive={tab.id === list.active}
          isShared={isShared(tab.drawing)}
          onArrow={focusNeighbour}
          drag={{
            isDragged: tab.id === dragged,
            isTarget: dragged !== null,
            onStart: () => setDragged(tab.id),
            onEnd: () => setDragged(null),
            onDrop: () => drop(tab),
          }}
        />
      ))}
      {hidden.length > 0 && (
        <span className="more-drawings">
          <MenuButton
            label={countText(hidden.length, "more drawing")}
            word={`${hidden.length} more`}
            rows={hidden.map(({ id }) => ({ id, label: names.get(id)! }))}
            onPick={(id) => void activateTab(id)}
          />
        </span>
      )}
    </section>
  );
}

/** The focus would be lost with the tab: it goes to the one that is shown now, or to the drawing. */
async function closeAndGoOn(id: string): Promise<void> {
  const isClosed = await closeTab(id);
  if (!isClosed || document.activeElement !== document.body) return;
  const shown = document.querySelector<HTMLElement>(".tabs-bar [aria-selected='true']");
  (shown ?? document.querySelector<HTMLElement>(".stage .viewport"))?.focus({ preventScroll: true });
}

const tabId = (id: string) => `drawing-tab-${id}`;

interface TabViewProps {
  readonly tab: DrawingTab;
  readonly name: string;
  readonly isActive: boolean;
  /** It is the live session's: one's own drawing of that name may be open beside it. */
  readonly isShared: boolean;
  readonly onArrow: (event: KeyboardEvent) => void;
  readonly drag: {
    readonly isDragged: boolean;
    /** A tab is being dragged, and may be dropped here. */
    readonly isTarget: boolean;
    readonly onStart: () => void;
    readonly onEnd: () => void;
    readonly onDrop: () => void;
  };
}

function TabView({ tab, name, isActive, isShared, onArrow, drag }: TabViewProps) {
  const activate = () => void activateTab(tab.id);
  const close = () => void closeAndGoOn(tab.id);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it is dragged with the mouse; the tab in it has the keys
    <div
      className="drawing-tab"
      data-dragged={drag.isDragged || undefined}
      draggable
      onDragStart={drag.onStart}
      onDragEnd={drag.onEnd}
      onDragOver={(event) => drag.isTarget && event.preventDefault()}
      onDrop={(event) => {
        if (!drag.isTarget) return;
        event.preventDefault();
        drag.onDrop();
      }}
      onAuxClick={(event) => event.button === 1 && close()}
    >
      <div
        id={tabId(tab.id)}
        role="tab"
        tabIndex={isActive ? 0 : -1}
        aria-selected={isActive}
        title={name}
        onClick={activate}
        onKeyDown={(event) => {
          onArrow(event);
          if (event.key !== "Enter" && event.key !== " ") return;
          event.preventDefault();
          activate();
        }}
      >
        {isShared && (
          <span className="shared" role="img" aria-label="In the live session" title="In the live session">
            <Icon name="people" />
          </span>
        )}
        <FileName name={name} />
        {(tab.dirty || awaitsDrafts(tab.drawing)) && (
          <i className="unsaved" role="img" aria-label="Unsaved markups" title="Unsaved markups" />
        )}
      </div>
      <BarButton small icon="close" label={`Close ${name}`} onClick={close} />
    </div>
  );
}

/** In the pixels that its content is laid out with. */
function useInnerWidth(elementRef: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(FIRST_WIDTH);
  useLayoutEffect(() => {
    const element = elementRef.current!;
    // It is told of the first width too, once the frame is laid out, and the same frame shows the tabs that fit.
    const resized = new ResizeObserver(() => flushSync(() => setWidth(element.clientWidth)));
    resized.observe(element);
    return () => resized.disconnect();
  }, [elementRef]);
  return width;
}
