/** Names that programs use instead of the registered ones. */
const REGISTERED_TYPES: Record<string, string> = {
  'image/jpg': 'image/jpeg',
  'image/pjpeg': 'image/jpeg',
  'image/x-png': 'image/png',
  'application/x-pdf': 'application/pdf',
  'audio/mp3': 'audio/mpeg',
  'audio/x-m4a': 'audio/mp4',
  'video/x-m4v': 'video/mp4',
}

/** Returns the registered name of a media type, without parameters. */
export function registeredType(type: string): string {
  const name = type.replace(/;.*/s, '').trim().toLowerCase()
  return REGISTERED_TYPES[name] ?? name
}
