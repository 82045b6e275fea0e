import { appStore } from "@app/state/app-store/appStore";
import type { Point } from "@quorvel/core/geometry/geometry";
import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { followOnFrames } from "./followOnFrames";

interface Following<Value> {
  /** Reads where things stand in the browser's window, less the layer's own corner; null when there is nothing. */
  readonly measure: (origin: Point) => Value | null;
  /** Differs when something has moved by half a pixel, came or went. */
  readonly keyOf: (value: Value) => string;
  /** Measures on every frame while this holds. */
  readonly goesOn?: () => boolean;
  /** What it stands beside: for something else it is measured anew before that is painted. */
  readonly about?: unknown;
  /** It may come a frame late: to measure at once lays out the whole page, which takes long while thousands are selected. */
  readonly canWait?: boolean;
}

/**
 * Follows what a layer over the sheet has to stand beside. It measures on the browser's frames while the sheet moves, and
 * rests in between. The layer takes the reference.
 */
export function useOnSheet<Value>(
  isActive: boolean,
  { measure, keyOf, goesOn, about, canWait = false }: Following<Value>,
): readonly [RefObject<HTMLDivElement | null>, Value | null] {
  const layer = useRef<HTMLDivElement>(null);
  const last = useRef("");
  const [shown, setShown] = useState<Value | null>(null);

  const look = useEffectEvent(() => {
    const room = layer.current?.parentElement?.getBoundingClientRect();
    const value = room ? measure({ x: room.left, y: room.top }) : null;
    const key = value === null ? "-" : keyOf(value);
    const hasChanged = key !== last.current;
    if (hasChanged) {
      last.current = key;
      setShown(() => value);
    }
    return hasChanged || goesOn?.() === true;
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the measuring reads what it is about
  useLayoutEffect(() => {
    if (isActive && !canWait) look();
  }, [isActive, about]);
  useEffect(() => {
    if (!isActive) return;
    last.current = "";
    const follower = followOnFrames(() => look());
    const unsubscribe = appStore.subscribe(follower.wake);
    return () => {
      unsubscribe();
      follower.stop();
      setShown(null);
    };
  }, [isActive]);
  return [layer, isActive ? shown : null];
}

/** Places as text, told apart by half pixels. */
export function halfPixels(...values: readonly number[]): string {
  return values.map((value) => Math.round(value * 2)).join(",");
}
