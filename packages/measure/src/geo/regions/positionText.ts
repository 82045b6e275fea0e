/** As in 51.500000N 0.120000W. */
export function formatLatLon(latitude: number, longitude: number): string {
  // The sign is dropped because the hemisphere letter carries it: -0.12 becomes 0.120000W.
  const part = (value: number, hemisphere: string) => `${Math.abs(value).toFixed(6)}${hemisphere}`;
  return `${part(latitude, northOrSouth(latitude))} ${part(longitude, eastOrWest(longitude))}`;
}

/** As in 51°30'00.0"N 0°07'12.0"W. */
export function formatLatLonDms(latitude: number, longitude: number): string {
  return `${sexagesimal(latitude)}${northOrSouth(latitude)} ${sexagesimal(longitude)}${eastOrWest(longitude)}`;
}

function northOrSouth(latitude: number): string {
  // The equator itself counts as north.
  return latitude < 0 ? "S" : "N";
}

function eastOrWest(longitude: number): string {
  return longitude < 0 ? "W" : "E";
}

/** Rounded as a whole first, so that no part ever shows 60. */
function sexagesimal(degrees: number): string {
  // Works in tenths of a second, 36000 to the degree: 0.12 gives 4320, which is 7 minutes and 12.0
  // seconds, while 59.99999 rounds up to 2160000 and carries through to 60°00'00.0".
  const tenths = Math.round(Math.abs(degrees) * 36000);
  const minutes = Math.floor(tenths / 600);
  const seconds = ((tenths % 600) / 10).toFixed(1).padStart(4, "0");
  return `${Math.floor(minutes / 60)}°${String(minutes % 60).padStart(2, "0")}'${seconds}"`;
}
