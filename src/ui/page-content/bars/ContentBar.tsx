import { pageEditStore } from "@app/commands/content/redaction-marks/pageEditStore";
import { useStore } from "@app/state/useStore";
import { useEscape } from "@app/widgets/popup/escape";
import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { type ReactNode, useEffect, useRef } from "react";
import { type BarRule, useBarPlace } from "./useBarPlace";

interface ContentBarProps {
  readonly label: string;
  readonly page: PageIndex;
  /** What it acts on, in page space. */
  readonly area: Rect;
  readonly rule?: BarRule;
  readonly onEscape: () => void;
  /** It asks what comes next: it has the focus as soon as it shows. */
  readonly isNext?: boolean;
  readonly children: ReactNode;
}

/** A bar of commands that floats beside what was chosen on a page. */
export function ContentBar({ label, page, area, rule, onEscape, isNext = false, children }: ContentBarProps) {
  const isBusy = useStore(pageEditStore, ({ busy }) => busy !== null);
  const { layer, bar, style } = useBarPlace(page, area, rule);
  useEscape(true, onEscape);
  const awaitsFocus = useRef(isNext);
  const isShown = style.visibility !== "hidden";
  useEffect(() => {
    if (!isShown || !awaitsFocus.current) return;
    awaitsFocus.current = false;
    bar.current?.querySelector("button")?.focus({ preventScroll: true });
  }, [isShown, bar]);
  return (
    <div ref={layer}>
      <div
        ref={bar}
        className="pop float-bar content-bar"
        role="toolbar"
        aria-label={label}
        aria-busy={isBusy}
        style={style}
      >
        {children}
      </div>
    </div>
  );
}
