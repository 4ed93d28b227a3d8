/** The checked address at which mail servers reach this server; empty when it has none, and nobody is told by push. */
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
