/** The words of orders that change something, in English, German and Turkish, as `normalizeIntentText` has them. */

import { normalizeIntentText } from '#common/intent-text.ts';

const anyOf = (words: string) => words.trim().split(/\s+/).join('|');

/**
 * In Turkish the ending says whether ("durdur", "durdurur musun") or not ("durdurma"), so that each word is
 * known as a whole.
 */
const turkish = (verbs: string) => `(?:${anyOf(verbs)})(?:[aeiu]?r)?`;

const PAUSE = `(?:turn|switch) off|${anyOf('pause stop disable pausieren? stopp stoppen? anhalten')}|${turkish('durdur duraklat kapat')}`;
const RESUME = `(?:turn|switch) on|${anyOf('resume start enable activate starten? aktivieren?')}|${turkish('baslat etkinlestir')}`;

const CHANGE = anyOf(`
  set change switch put turn make move mark raise lower increase reduce use write
  setz setzen? stell stellen? andern? andere schalten? wechseln? wechsle erhohen? senken? verschieben?
  schreib schreiben?`);

export const VERBS = {
  change: `${PAUSE}|${RESUME}|${CHANGE}|${turkish('yap getir al ayarla degistir cikar dusur artir gec tasi yaz')}`,
  delete: `${anyOf('delete remove losch loschen? entfernen?')}|${turkish('sil kaldir')}`,
  publish: `${anyOf('publish ship veroffentlichen?')}|${turkish('yayinla')}`,
  translate: `${anyOf('translate localize ubersetz ubersetzen?')}|${turkish('cevir')}`,
};

export type Order = keyof typeof VERBS;

/** An order that is put as a question. */
export const POLITELY = new RegExp(
  [
    '^(?:(?:can|could|would|will) you|i want you to|id like you to)\\b',
    '^(?:(?:kannst|konntest|wurdest) du|ich mochte dass du)\\b',
    '\\bm[iu]s[iu]n(?:iz)?$',
  ].join('|'),
);

/** What may stand beside verb and values: it says nothing of its own. */
const BESIDE = anyOf(`
  please ok okay now the an? my your our its? to at on in into of for from as new
  bitte jetzt ab de[rnms] die das (?:m|d)eine?[nmrs]? unsere?[nmrs]? auf zu zum zur ins? im vo[mn] fur
  nach um neue[rns]?
  lutfen simdi artik olarak icin yeni`);

const STORE_TEXTS = anyOf(`
  app store page texts? localization language texte storetexte sprache dil\\w* magaza metin\\w*`);

const ABOUT: Readonly<Record<Order, string>> = {
  change: anyOf(`
    level mode daily per day campaign keyword app issue state briefings? analys[ei]s language
    dollars? euros? usd eur
    stufe modus tagliche[ns]? pro tag kampagne status analysen? sprache
    seviye\\w* mod(?:una?|u) gunluk kampanya\\w* durum\\w* brifing\\w* dil\\w* dolar\\w* lira\\w*`),
  delete: anyOf('document file dokument datei belge\\w* dosya\\w*'),
  publish: STORE_TEXTS,
  translate: STORE_TEXTS,
};

const BUDGET = '(?:tages)?budget|butce\\w*';

/** What a number is a number of has to be said, too. */
export const NAMES: Readonly<Record<string, string>> = {
  autopilotLevel: 'autopilot\\w*|otopilot\\w*',
  dailyBudgetAmount: BUDGET,
  dailyBudget: BUDGET,
  budget: BUDGET,
  bidAmount: 'bid|gebot|teklif\\w*',
};

/** How people say what a call has in its own words. */
const VALUES: Readonly<Record<string, string>> = {
  ...{ PAUSED: PAUSE, DISABLE: PAUSE, ENABLED: RESUME, ENABLE: RESUME, ACTIVE: RESUME },
  read: 'lesemodus|okuma',
  quick: 'schnell|hizli',
  deep: 'tief|grundlich|derin',
  subtitle: 'untertitel|alt ?basli\\w+',
  description: 'beschreibung|aciklama\\w*',
  keywords: 'schlusselworter|anahtar kelime\\w*',
  promotional_text: 'promotional text|werbetext|tanitim metni\\w*',
  whats_new: 'whats new|release notes|neuigkeiten|yenilikler\\w*',
};

/** Matches nothing. */
export const UNSAYABLE = '(?!)';

export const sayingsOf = (value: string): string => VALUES[value] ?? languageNames(value);

/** A word that an order may have beside the values. */
export const saysNoMore = (order: Order): RegExp =>
  new RegExp(`^(?:${VERBS[order]}|${ABOUT[order]}|${BESIDE})?$`);

/** "de-DE" is said "German", "Deutsch" or "Almanca"; what is no language nobody can say. */
function languageNames(code: string): string {
  if (!/^[a-z]{2,3}(?:-[a-z\d]+)*$/i.test(code)) return UNSAYABLE;
  const language = code.split('-')[0] ?? code;
  const names = ['en', 'de', 'tr'].flatMap((tongue) => {
    const name = new Intl.DisplayNames(tongue, { type: 'language', fallback: 'none' }).of(language);
    return name ? normalizeIntentText(name) : [];
  });
  return names.length > 0 ? `(?:${names.join('|')})(?:en?|ya|ye)?` : UNSAYABLE;
}
