import type { ServerResponse } from 'node:http'

/** The page's `Content-Security-Policy`. Frames and forms may also use the given origins. */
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
  // Otherwise a site that has opened this page could replace it with a fake sign-in page.
  response.setHeader('cross-origin-opener-policy', 'same-origin-allow-popups')
  // If browsers looked up the hosts of links in advance, senders could see that a message was opened.
  response.setHeader('x-dns-prefetch-control', 'off')
  response.setHeader('content-security-policy', policy)
  if (secure) response.setHeader('strict-transport-security', 'max-age=31536000')
}
