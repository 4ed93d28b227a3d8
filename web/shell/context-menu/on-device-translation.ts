/** The browser's built-in Translator API, which not all browsers have. */
interface Translator {
  translate(text: string): Promise<string>
  destroy(): void
}

interface LanguagePair {
  sourceLanguage: string
  targetLanguage: string
}

interface TranslationApi {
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

const translationApi = globalThis as TranslationApi

export function canTranslateOnDevice(): boolean {
  return translationApi.Translator !== undefined
}

/** Translates a text without sending it anywhere. `from` is a language code, or "auto" to detect the language. */
export async function translateOnDevice(text: string, from: string, to: string, signal: AbortSignal): Promise<string> {
  // Detection comes first because "auto" is not a language code that a pair could contain.
  const sourceLanguage = from === 'auto' ? await detectLanguage(text, signal) : from
  if (sourceLanguage === to) return text
  const pair = { sourceLanguage, targetLanguage: to }
  // Without the API this is undefined and ends in the same error as an unavailable pair.
  // "downloadable" and "downloading" pass, since `create` then waits for the model.
  const availability = await translationApi.Translator?.availability(pair)
  if (!availability || availability === 'unavailable')
    throw new Error('This language pair is not available on this device.')
  const translator = await translationApi.Translator!.create({ ...pair, signal })
  // The translator holds resources of the browser, so it is released even if the translation
  // fails.
  try {
    return await translator.translate(text)
  } finally {
    translator.destroy()
  }
}

async function detectLanguage(text: string, signal: AbortSignal): Promise<string> {
  const detector = await translationApi.LanguageDetector?.create({ signal })
  // A missing detector and an empty result both leave `best` undefined, and the error asks the
  // user to pick a language instead.
  const [best] = (await detector?.detect(text)) ?? []
  detector?.destroy()
  if (!best) throw new Error('Choose the original language to translate on this device.')
  // Keeps the primary language alone: "pt-BR" becomes "pt", which the caller can compare with a
  // target of "pt".
  return best.detectedLanguage.split('-')[0]!
}
