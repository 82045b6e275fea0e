/** Where the `data` of a markup keeps what measuring, spaces and legends know of it. Stored in files: never renamed. */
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
} as const;
