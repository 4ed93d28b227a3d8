import type { IncomingMessage, ServerResponse } from 'node:http'

interface CookieScope {
  base: string
  secure: boolean
}

/** Sites on the same domain can overwrite this cookie. Earlier versions always used it. */
export const SECURE_COOKIE = '__Secure-tavro'
/** No other site can overwrite this cookie. Browsers only accept it with the path "/". */
export const HOST_COOKIE = '__Host-tavro'

export function connectionCookie({ base, secure }: CookieScope, selector = 'default'): string {
  const name = !secure ? 'tavro_dev' : base === '/' ? HOST_COOKIE : SECURE_COOKIE
  return selector === 'default' ? name : `${name}_${selector}`
}

/**
 * Returns the value of a `Set-Cookie` header. Without `maxAge`, in seconds, the cookie ends with the browser session.
 */
export function cookie(config: CookieScope, name: string, value: string, maxAge?: number): string {
  const lifetime = maxAge === undefined ? '' : `; Max-Age=${maxAge}`
  return `${name}=${value}; Path=${config.base}; HttpOnly; SameSite=Lax${lifetime}${config.secure ? '; Secure' : ''}`
}

/** Returns the cookies of a request in their order. If a name occurs several times, the last value counts. */
export function cookies(request: IncomingMessage): Map<string, string> {
  const cookies = new Map<string, string>()
  for (const part of (request.headers.cookie ?? '').split(';')) {
    const [name = '', value = ''] = part.trim().split('=')
    if (name) cookies.set(name, value)
  }
  return cookies
}

/** Adds a `Set-Cookie` header. It replaces an earlier one for the same name. */
export function setCookie(response: ServerResponse, value: string): void {
  const name = value.slice(0, value.indexOf('=') + 1)
  const earlier = [response.getHeader('set-cookie') ?? []].flat().map(String)
  response.setHeader('set-cookie', [...earlier.filter((cookie) => !cookie.startsWith(name)), value])
}
