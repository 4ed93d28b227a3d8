/** Checks the URL at which mail servers can reach this server. Returns an empty string if there is none. */
export function pushRelayBase(value: string | null | undefined): string {
  if (!value) return ''
  const url = URL.parse(value)
  if (!url) throw new Error('pushRelayUrl must be an absolute URL')
  if (
    !/^https?:$/.test(url.protocol) ||
    url.username ||
    url.password ||
    /[?#]/.test(value) ||
    !url.pathname.endsWith('/')
  )
    throw new Error('pushRelayUrl must be http(s), end in /, and contain no credentials, query or fragment')
  return url.href
}
