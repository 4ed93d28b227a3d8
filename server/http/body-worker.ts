import { parentPort, workerData } from 'node:worker_threads'
import { parseJson } from '../lib/bounded-json.ts'

function answer(): unknown {
  try {
    return parseJson(Buffer.from(workerData as Uint8Array).toString('utf8'))
  } catch {
    // No JSON object either, which is all that counts.
    return undefined
  }
}

parentPort?.postMessage(answer())
