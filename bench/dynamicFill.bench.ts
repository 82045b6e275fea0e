import { readFileSync } from "node:fs";
import { findClosedOutline } from "@app/adapter/measuring/dynamic-fill/closedOutline";
import { findRoom } from "@app/adapter/measuring/dynamic-fill/roomOutline";
import { ContentPaths } from "@app/adapter/viewer-support/contentPaths";
import { type Point, rectFromPoints } from "@quorvel/core/geometry";
import { PdfObjects } from "@quorvel/pdf/objects/reader";
