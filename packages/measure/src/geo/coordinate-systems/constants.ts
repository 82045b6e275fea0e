import type { Ellipsoid, HelmertShift, MapLengthUnit } from "./coordinateSystem";

export const AIRY_1830: Ellipsoid = { name: "Airy 1830", a: 6377563.396, f: 1 / 299.3249646 };
export const GRS_1980: Ellipsoid = { name: "GRS 1980", a: 6378137, f: 1 / 298.257222101 };
export const WGS_84: Ellipsoid = { name: "WGS 84", a: 6378137, f: 1 / 298.257223563 };

/** Recognised by identity: positions that meet this record go through the OSTN15 grid when one is installed. */
export const OSGB36_TO_WGS84: HelmertShift = {
  tx: 446.448,
  ty: -125.157,
  tz: 542.06,
  rx: 0.1502,
  ry: 0.247,
  rz: 0.8421,
  sppm: -20.4894,
  from: AIRY_1830,
  to: WGS_84,
};

export const METRE: MapLengthUnit = { name: "m", toMetre: 1 };
export const FOOT: MapLengthUnit = { name: "ft", toMetre: 0.3048 };
export const US_SURVEY_FOOT: MapLengthUnit = { name: "ftUS", toMetre: 1200 / 3937 };
