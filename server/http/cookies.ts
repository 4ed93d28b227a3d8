import type { IncomingMessage, ServerResponse } from 'node:http'

interface CookieScope {
  base: string
  secure: boolean
}

/** Other sites of the same domain can set this one here, too; earlier versions had it everywhere. */
export const OPEN_COOKIE = '__Secure-tavro'
/** No other site can set this one. Browsers take it only for a whole host. */
export const HOST_COOKIE = '__Host-tavro'

export function connectionCookie({ base, secure }: CookieScope, selector = 'default'): string {
  const name = !secure ? 'tavro_dev' : base === '/' ? HOST_COOKIE : OPEN_COOKIE
  return selector === 'default' ? name : `${name}_${selector}`
}

/** One Set-Cookie value; without an age (in seconds) the cookie ends with the browser session. */
export function cookie(config: CookieScope, name: string, value: string, age?: number): string {
  const life = age === undefined ? '' : `; Max-Age=${age}`
  return `${name}=${value}; Path=${config.base}; HttpOnly; SameSite=Lax${life}${config.secure ? '; Secure' : ''}`
}

/** The request's cookies in the order in which their names first appear; of a repeated name the last value counts. */
export function cookies(request: IncomingMessage): Map<string, string> {
  const found = new Map<string, string>()
  for (const part of (request.headers.cookie ?? '').split(';')) {
    const [name = '', value = ''] = part.trim().split('=')
    if (name) found.set(name, value)
  }
  return found
}

/** Adds a Set-Cookie beside those of other names; one of the same name takes the place of the earlier. */
export function setCookie(response: ServerResponse, value: string): void {
  const name = value.slice(0, value.indexOf('=') + 1)
  const earlier = [response.getHeader('set-cookie') ?? []].flat().map(String)
  response.setHeader('set-cookie', [...earlier.filter((cookie) => !cookie.startsWith(name)), value])
}
