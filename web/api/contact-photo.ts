const IMAGE = /^data:image\/(?:png|jpeg|gif|webp);base64,[A-Za-z0-9+/]+=*$/

/** Only images that lie in the answer itself are ever shown. */
export function isPhotoDataUrl(uri: string | undefined): uri is string {
  return uri !== undefined && IMAGE.test(uri)
}
