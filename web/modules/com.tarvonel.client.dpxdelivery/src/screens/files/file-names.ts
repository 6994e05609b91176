/** Tells pictures and videos by their file names. */

const IMAGE = /\.(jpe?g|png|gif|bmp|tiff?|jif|jfif|jp2|jpx|j2k|j2c|fpx|pcd)$/i;
/**
 * The part "mpe?g4?" takes mpg, mpeg, mpg4 and mpeg4, and "og[gv]" makes ogg a video.
 */
const VIDEO =
  /\.(avi|divx|flv|mov|mp4|mpe?g4?|m4v|wmv|swf|webm|mkv|vob|og[gv]|drc|rm|rmvb|asf|m4p|mp2|mpe|mpv|svi|3g[p2]|mxf|roq|nsv)$/i;

export function isImageOrVideo(name: string | null): boolean {
  return isImage(name) || isVideo(name);
}

export function isImage(name: string | null): boolean {
  // Null becomes an empty text, which has no extension, so it gives false.
  return IMAGE.test(name ?? "");
}

export function isVideo(name: string | null): boolean {
  return VIDEO.test(name ?? "");
}
