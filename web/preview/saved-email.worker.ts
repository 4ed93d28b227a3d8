/*
 * Parses a posted email file and replies with the message or error text.
 */
import { parseSavedEmail } from './saved-email.ts'

self.addEventListener('message', async ({ data }: MessageEvent<ArrayBuffer>) => {
  try {
    self.postMessage({ message: await parseSavedEmail(data) })
  } catch (failure) {
    self.postMessage({ error: String(failure) })
  }
})
