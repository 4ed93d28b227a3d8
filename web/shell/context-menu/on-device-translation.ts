/** The browser's own translation, which only some have. */
interface Translator {
  translate(text: string): Promise<string>
  destroy(): void
}

interface LanguagePair {
  sourceLanguage: string
  targetLanguage: string
}

interface TranslationPage {
  Translator?: {
    availability(pair: LanguagePair): Promise<'unavailable' | 'downloadable' | 'downloading' | 'available'>
    create(pair: LanguagePair & { signal?: AbortSignal }): Promise<Translator>
  }
  LanguageDetector?: {
    create(options: { signal?: AbortSignal }): Promise<{
      detect(text: string): Promise<{ detectedLanguage: string }[]>
      destroy(): void
    }>
  }
}

const browser = globalThis as TranslationPage

export function canTranslateOnDevice(): boolean {
  return browser.Translator !== undefined
}

/** `from` is a language code, or "auto" to find it out. The text does not leave the device. */
export async function translateOnDevice(text: string, from: string, to: string, signal: AbortSignal): Promise<string> {
  const sourceLanguage = from === 'auto' ? await languageOf(text, signal) : from
  if (sourceLanguage === to) return text
  const pair = { sourceLanguage, targetLanguage: to }
  const available = await browser.Translator?.availability(pair)
  if (!available || available === 'unavailable') throw new Error('This language pair is not available on this device.')
  const translator = await browser.Translator!.create({ ...pair, signal })
  try {
    return await translator.translate(text)
  } finally {
    translator.destroy()
  }
}

async function languageOf(text: string, signal: AbortSignal): Promise<string> {
  const detector = await browser.LanguageDetector?.create({ signal })
  const [best] = (await detector?.detect(text)) ?? []
  detector?.destroy()
  if (!best) throw new Error('Choose the original language to translate on this device.')
  return best.detectedLanguage.split('-')[0]!
}
