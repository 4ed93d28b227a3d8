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
  writeFileSync(join(staticDir, 'assets/page-DFhYJnvB.js.br'), brotliCompressSync(script))
  const servers = Array.from({ length: 20 }, (_, index) => testServer('http://127.0.0.1:1/', { id: `mail-${index}` }))
  tavro = await startTavro(servers, { staticDir })
})
afterAll(async () => {
  await tavro.close()
  rmSync(staticDir, { recursive: true })
})

async function fetched(path: string, coding: string) {
  const headers = { 'accept-encoding': coding }
  const reply = await new Promise<IncomingMessage>((resolve) => get(tavro.url + path, { headers }, resolve))
  return { headers: reply.headers, body: await buffer(reply) }
}

test('what is named after its content is kept by the browser, everything else is asked for again', async () => {
  const kept = async (path: string) => (await fetched(path, '')).headers['cache-control']
  expect(await kept('assets/page-DFhYJnvB.js')).toBe('public, max-age=31536000, immutable')
  expect(await kept('assets/page.js')).toBe('no-store')
  expect(await kept('old-browser.js')).toBe('public, max-age=86400')
  expect(await kept('')).toBe('no-store')
})

test('a file and a long answer come packed to those who can read that', async () => {
  const packed = await fetched('assets/page-DFhYJnvB.js', 'gzip, br')
  expect(packed.headers).toMatchObject({ 'content-encoding': 'br', 'content-type': 'text/javascript' })
  expect(brotliDecompressSync(packed.body).toString()).toBe(script)
  const plain = await fetched('assets/page-DFhYJnvB.js', 'gzip, br;q=0')
  expect(plain.headers['content-encoding']).toBeUndefined()
  expect(plain.body.toString()).toBe(script)

  const answer = await fetched('api/config', 'gzip')
  expect(answer.headers['content-encoding']).toBe('gzip')
  expect(JSON.parse(gunzipSync(answer.body).toString()).servers).toHaveLength(20)
  expect((await fetched('healthz', 'gzip')).headers['content-encoding']).toBeUndefined()
})
