// All keys of a markup's `data`: its settings beyond the fields of the record. Stored in files: never renamed.

/** The take-off settings of a measured markup. */
export const TAKEOFF_KEYS = {
  kind: "takeoff.kind",
  depth: "takeoff.depth",
  depthUnit: "takeoff.depthUnit",
  height: "takeoff.height",
  heightUnit: "takeoff.heightUnit",
  openings: "takeoff.openings",
  rise: "takeoff.rise",
  riseUnit: "takeoff.riseUnit",
  slopeAs: "takeoff.slopeAs",
  cutouts: "takeoff.cutouts",
  countStyle: "takeoff.countStyle",
  labelOffset: "takeoff.labelOffset",
  viewport: "takeoff.viewport",
} as const;

/** What measuring, spaces and legends know of a markup. */
export const MEASURING_KEYS = {
  labelUnits: "quorvel.labelUnits",
  /** True while the label units follow the scale. */
  labelUnitsAuto: "quorvel.labelUnitsAuto",
  precision: "quorvel.precision",
  /** In metres, as the depth. */
  width: "quorvel.width",
  depth: "quorvel.thickDepth",
  /** True when the label also says the volume. */
  labelVolume: "quorvel.labelVolume",
  space: "quorvel.space",
  spaceLabel: "quorvel.spaceLabel",
  legend: "quorvel-legend",
  /** True for an outline whose count markers are counted. */
  countRegion: "quorvel.countRegion",
} as const;

/** One number per segment, the tangent of a quarter of its arc's sweep; 0 is straight. */
export const BULGE_KEY = "quorvel.bulge";

/** The rise of each segment of a perimeter run, in metres. */
export const RISE_KEY = "quorvel.rise";

/** The run over several sheets that a measurement is a part of, as its `runRefText`. */
const runDataKey = "quorvel.run";

/** The settings of a redaction mark. */
export const REDACT_KEYS = {
  overlayText: "redact.overlayText",
  /** A "#rrggbb" text. */
  textColour: "redact.textColour",
  fontSize: "redact.fontSize",
  align: "redact.align",
  repeat: "redact.repeat",
  kind: "redact.kind",
  preview: "redact.preview",
} as const;

/** How many units of its page a point of paper is, where a text box or a stamp isn't on a plain sheet. */
export const TEXT_POINT_KEY = "quorvel.textPoint";
/** The same where any markup is drawn with sizes on paper: see `paperPointOf`. */
export const PAPER_POINT_KEY = "quorvel.paperPoint";

/** The template that a stamp was filled in from. */
export const DYNAMIC_STAMP_KEY = "quorvel.dynamicStamp";

/** True for a placed unsigned seal. */
export const unsignedSealKey = "quorvel.unsignedSeal";

/** The rows of a stamp that is a legend. */
export const LEGEND_TABLE_KEY = "quorvel.legendTable";

/** The markup's values in the custom columns. */
export const columnValuesKey = "quorvel.columns";

/** The markup's status records, oldest first. */
export const statusRecordsKey = "quorvel.statuses";

/** Where a shared markup lies among the others, if not by the time at which it was drawn: a later time is higher. */
export const HEIGHT_KEY = "quorvel.height";

/** What the application keeps of every markup: review, columns, where it came from and how it is measured. */
export const MARKUP_DATA_KEYS = {
  /** The review status. */
  status: "review.status",
  history: "review.history",
  /** The values in the other status sets. */
  statuses: statusRecordsKey,
  layer: "layer",
  /** What a person wrote on a measurement, whose own text is its label. */
  comment: "quorvel.comment",
  columns: columnValuesKey,
  /** The program that the markup came from. */
  source: "quorvel.source",
  /** The fingerprint of a markup that is drawn from the file's own appearance. */
  ownLook: "quorvel.ownLook",

  units: MEASURING_KEYS.labelUnits,
  unitsAuto: MEASURING_KEYS.labelUnitsAuto,
  precision: MEASURING_KEYS.precision,
  /** An area is labelled as the length of its outline. */
  closedPerimeter: "quorvel.closedPerimeter",
  /** Drawn on a page without a scale: it reads at 1:1. */
  noScale: "quorvel.noScale",
  followsPageScale: "quorvel.followsPageScale",
  run: runDataKey,
  /** The join that a matchline's markers belong to. */
  matchline: "quorvel.matchline",
  /** What the text among them was given to say: anything else there was typed by a person. */
  matchlineLabel: "quorvel.matchlineLabel",

  chestTag: "quorvel.chestTag",
  chestSymbol: "quorvel.chestSymbol",
  /** True in the shape of a saved tool that lies as people see it, and not as the sheet of its markup is stored. */
  uprightShape: "quorvel.uprightShape",
} as const;
