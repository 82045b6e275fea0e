/** What a JPEG holds, as it is stored: not turned by its EXIF data, nor converted by a colour profile. */
export interface DecodedJpeg {
  readonly width: number;
  readonly height: number;
  readonly components: number;
  /** 8 bits a sample, `components` to a pixel. */
  readonly data: Uint8Array;
}

export interface JpegCodec {
  decodeJpeg(bytes: Uint8Array): Promise<DecodedJpeg | null>;
}
