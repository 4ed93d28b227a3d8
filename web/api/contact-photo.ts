const IMAGE = /^data:image\/(?:png|jpeg|gif|webp);base64,[A-Za-z0-9+/]+=*$/

/**
 * Photos are only shown if the response itself contains them, so that showing a contact sends no request to other
 * servers.
 */
export function isPhotoDataUrl(uri: string | undefined): uri is string {
  return uri !== undefined && IMAGE.test(uri)
}
