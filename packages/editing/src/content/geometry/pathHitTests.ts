import type { Point } from "@quorvel/core/geometry";
import { notBuilt } from "@quorvel/core/notBuilt";
import type { PathObject } from "../objects/page-objects/pageObject";

export const pathDistance: (path: PathObject, point: Point, tolerance: number) => number = notBuilt;
export const tileCopyAt: (path: PathObject, point: Point, tolerance: number) => PathObject | null = notBuilt;
