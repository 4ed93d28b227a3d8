import type { ServerResponse } from 'node:http'

/** What the page may load. Some sites it also shows in a frame, and posts forms to. */
export function pagePolicy(framedOrigins: string[]): string {
  const framed = framedOrigins.map((origin) => ` ${origin}`).join('')
  return [
    "default-src 'self'",
    "script-src 'self' 'wasm-unsafe-eval'",
    "worker-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob: https:",
    'media-src blob:',
    "font-src 'self' blob:",
    "connect-src 'self'",
    `frame-src 'self' about:${framed}`,
    "object-src 'none'",
    "base-uri 'none'",
    `form-action 'self'${framed}`,
    "frame-ancestors 'none'",
  ].join('; ')
}

export function setSecurityHeaders(response: ServerResponse, policy: string, secure: boolean): void {
  response.setHeader('cache-control', 'no-store')
  response.setHeader('x-content-type-options', 'nosniff')
  response.setHeader('referrer-policy', 'no-referrer')
  // Whatever page has opened this one could else put a false sign-in in its place.
  response.setHeader('cross-origin-opener-policy', 'same-origin-allow-popups')
  // A browser that looks up the hosts of links tells the sender that the message was opened.
  response.setHeader('x-dns-prefetch-control', 'off')
  response.setHeader('content-security-policy', policy)
  if (secure) response.setHeader('strict-transport-security', 'max-age=31536000')
}
