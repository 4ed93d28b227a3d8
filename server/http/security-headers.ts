import type { ServerResponse } from 'node:http'

const PAGE_POLICY = [
  "default-src 'self'",
  "script-src 'self' 'wasm-unsafe-eval'",
  "worker-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob: https:",
  'media-src blob:',
  "font-src 'self' blob:",
  "connect-src 'self'",
  "frame-src 'self' about:",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'self'",
  "frame-ancestors 'none'",
].join('; ')

export function setSecurityHeaders(response: ServerResponse, secure: boolean): void {
  response.setHeader('cache-control', 'no-store')
  response.setHeader('x-content-type-options', 'nosniff')
  response.setHeader('referrer-policy', 'no-referrer')
  // A browser that looks up the hosts of links tells the sender that the message was opened.
  response.setHeader('x-dns-prefetch-control', 'off')
  response.setHeader('content-security-policy', PAGE_POLICY)
  if (secure) response.setHeader('strict-transport-security', 'max-age=31536000')
}
