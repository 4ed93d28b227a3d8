/*
 * Tests how the server delivers static files: cache headers, compression and the health check. One
 * server is shared by all tests and reads a temporary folder that is filled before it starts and
 * removed after it has closed. Requests go through a helper that returns the body exactly as sent,
 * so that the tests can check the encoding themselves.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { get, type IncomingMessage } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { brotliCompressSync, brotliDecompressSync, gunzipSync } from 'node:zlib'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startTavro, type Tavro, testServer } from './tavro.ts'

const staticDir = mkdtempSync(join(tmpdir(), 'tavro-page-'))
const script = 'export const frogs = 3\n'
let tavro: Tavro

beforeAll(async () => {
  mkdirSync(join(staticDir, 'assets'))
  for (const name of ['index.html', 'old-browser.js', 'assets/page-DFhYJnvB.js', 'assets/page.js'])
    writeFileSync(join(staticDir, name), script)
  // Only this file gets a Brotli copy next to it, which the compression test relies on.
  writeFileSync(join(staticDir, 'assets/page-DFhYJnvB.js.br'), brotliCompressSync(script))
  // Twenty entries make the configuration response long enough to be compressed. The health check
  // below is the short counterpart.
  const servers = Array.from({ length: 20 }, (_, index) => testServer('http://127.0.0.1:1/', { id: `mail-${index}` }))
  tavro = await startTavro(servers, { staticDir })
})
afterAll(async () => {
  await tavro.close()
  rmSync(staticDir, { recursive: true })
})

async function fetchFile(path: string, coding: string) {
  const headers = { 'accept-encoding': coding }
  // Unlike fetch, this function doesn't decompress the body. The path has no leading slash because
  // the server's URL already ends in one, so an empty path requests the start page.
  const reply = await new Promise<IncomingMessage>((resolve) => get(tavro.url + path, { headers }, resolve))
  return { headers: reply.headers, body: await buffer(reply) }
}

test('lets the browser cache only files with a hash in their name for a long time', async () => {
  const cacheControl = async (path: string) => (await fetchFile(path, '')).headers['cache-control']
  expect(await cacheControl('assets/page-DFhYJnvB.js')).toBe('public, max-age=31536000, immutable')
  // Same content as the file above, but no hash in the name. It could change under the same
  // address, so it must not be cached.
  expect(await cacheControl('assets/page.js')).toBe('no-store')
  expect(await cacheControl('old-browser.js')).toBe('public, max-age=86400')
  expect(await cacheControl('')).toBe('no-store')
})

test('compresses files and long responses if the client supports it', async () => {
  const compressed = await fetchFile('assets/page-DFhYJnvB.js', 'gzip, br')
  expect(compressed.headers).toMatchObject({ 'content-encoding': 'br', 'content-type': 'text/javascript' })
  expect(brotliDecompressSync(compressed.body).toString()).toBe(script)
  // A quality of 0 means that the client refuses Brotli. The file is then expected uncompressed
  // although gzip would be accepted.
  const plain = await fetchFile('assets/page-DFhYJnvB.js', 'gzip, br;q=0')
  expect(plain.headers['content-encoding']).toBeUndefined()
  expect(plain.body.toString()).toBe(script)

  const config = await fetchFile('api/config', 'gzip')
  expect(config.headers['content-encoding']).toBe('gzip')
  expect(JSON.parse(gunzipSync(config.body).toString()).servers).toHaveLength(20)
  expect((await fetchFile('healthz', 'gzip')).headers['content-encoding']).toBeUndefined()
})

test('tells monitoring services that it is running, whether they send GET or HEAD', async () => {
  for (const method of ['GET', 'HEAD']) expect((await fetch(`${tavro.url}healthz`, { method })).status).toBe(200)
})
