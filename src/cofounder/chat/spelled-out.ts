/**
 * Whether a message of the owner asks for a very change. Reviews, pages, documents and remembered facts stand
 * around every question, and a model may obey them; what the owner typed they can't alter. So the message
 * has to be that order as a whole, and to say each value of the call. English, German and Turkish are known;
 * whoever says it otherwise sees the change before it is made.
 */

import type { ModelMessage } from 'ai';
import { normalizeIntentText } from '#common/intent-text.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { hasQuestionMark } from './chat-intents.ts';

const anyOf = (words: string) => words.trim().split(/\s+/).join('|');

/** Whole words: one ending turns a Turkish order into its contrary ("durdur", "durdurma"). */
const PAUSE = anyOf('pause stop disable pausieren? stoppen? durdur duraklat');
const RESUME = anyOf('resume start enable activate starten? aktivieren? baslat etkinlestir');

const VERBS = {
  change: anyOf(`${PAUSE} ${RESUME}
    set change switch put turn make move raise lower increase reduce use write
    setz setzen? stell stellen? andern? andere schalten? wechseln? wechsle erhohen? senken? verschieben?
    schreib schreiben?
    yap getir al ayarla degistir cikar dusur artir gec tasi yaz`),
  delete: anyOf('delete remove losch loschen? entfernen? sil kaldir'),
  publish: anyOf('publish ship veroffentlichen? yayinla'),
  translate: anyOf('translate localize ubersetz ubersetzen? cevir'),
};

export type Order = keyof typeof VERBS;

/** What may stand beside verb and values: it says nothing of its own. */
const BESIDE = anyOf(`
  please ok okay now the an? my your our its? to at on in into of for from as
  level mode daily day campaign keyword app issue state document file briefings? analys[ei]s language
  store page texts? dollars? euros?
  bitte jetzt de[rnms] die das (?:m|d)eine?[nmrs]? unsere?[nmrs]? auf zu zum zur ins? im vo[mn] fur nach um
  stufe modus tagliche[ns]? kampagne status dokument datei analysen? sprache texte storetexte
  lutfen simdi olarak icin seviye\\w* mod(?:una?|u) gunluk kampanya\\w* durum\\w* belge\\w* dosya\\w*
  brifing\\w* dil\\w* magaza metin\\w* lira\\w*`);

/** What a number is a number of has to be said, too. */
const BUDGET = '(?:tages)?budget|butce\\w*';
const NAMES: Readonly<Record<string, string>> = {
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

/** What nobody says, since it goes without saying. */
const USUAL_LOCALE = 'en-US';

type Setting = { member: string; value: string | number | boolean };

export function isSpelledOut(
  message: string,
  order: Order,
  input: unknown,
  { appId, messages }: { appId: string; messages: readonly ModelMessage[] },
): boolean {
  const settings = settingsIn(input).filter(
    ({ member, value }) =>
      !(/^app_?id$/i.test(member) && value === appId) &&
      !(member === 'locale' && value === USUAL_LOCALE),
  );
  let rest = message;
  const take = (pattern: string) => {
    const said = asWords(pattern);
    const isSaid = said.test(rest);
    rest = rest.replace(said, ' ');
    return isSaid;
  };
  const verbatim = ({ value }: Setting) =>
    [String(value), ...namesOf(String(value), messages)].some(
      (text) => text.trim() !== '' && take(RegExp.escape(text)),
    );
  // A long text may hold what another value says.
  const byLength = settings.toSorted(
    (one, other) => String(other.value).length - String(one.value).length,
  );
  const unsaid = byLength.filter((setting) => !verbatim(setting));
  // Another sign may turn the words round.
  if (hasQuestionMark(rest) || /\p{Extended_Pictographic}/u.test(rest)) return false;

  rest = normalizeIntentText(rest);
  const names = settings.flatMap(({ member, value }) =>
    typeof value === 'string' ? [] : (NAMES[member] ?? '(?!)'),
  );
  const saysNoMore = new RegExp(`^(?:${VERBS[order]}|${BESIDE})?$`);
  return (
    asWords(VERBS[order]).test(normalizeIntentText(message)) &&
    unsaid.every(({ value }) => take(VALUES[String(value)] ?? languageNames(String(value)))) &&
    names.every(take) &&
    rest.split(' ').every((word) => saysNoMore.test(word))
  );
}

/** With the endings that Turkish puts behind a name or a number: "50'ye". */
const asWords = (pattern: string) =>
  new RegExp(
    `(?<![\\p{L}\\p{N}]|\\d[.,])(?:${pattern})(?:['’]\\p{L}{1,4})?(?![.,]?[\\p{L}\\p{N}])`,
    'iu',
  );

function settingsIn(input: unknown, member = ''): Setting[] {
  if (input === undefined || input === null) return [];
  if (typeof input !== 'object') return [{ member, value: input as Setting['value'] }];
  return Object.entries(input).flatMap(([name, value]) =>
    settingsIn(value, Array.isArray(input) ? member : name),
  );
}

/** Owners say "Summer"; a tool has told which campaign that is. */
function namesOf(id: string, messages: readonly ModelMessage[]): string[] {
  const named = (value: unknown): string[] => {
    if (typeof value !== 'object' || value === null) return [];
    const record = fieldsOf(value);
    const own = Object.keys(record).flatMap((member) => {
      if (!/id$/i.test(member) || String(record[member]) !== id) return [];
      const subject = member.replace(/_?id$/i, '');
      return [record.name, record[`${subject}Name`], record[subject]];
    });
    return [
      ...own.filter((name) => typeof name === 'string'),
      ...Object.values(value).flatMap(named),
    ];
  };
  return messages.flatMap(({ role, content }) => (role === 'tool' ? named(content) : []));
}

/** "de-DE" is said "German", "Deutsch" or "Almanca"; what is no language nobody can say. */
function languageNames(code: string): string {
  if (!/^[a-z]{2,3}(?:-[a-z\d]+)*$/i.test(code)) return '(?!)';
  const language = code.split('-')[0] ?? code;
  const names = ['en', 'de', 'tr'].flatMap((tongue) => {
    const name = new Intl.DisplayNames(tongue, { type: 'language', fallback: 'none' }).of(language);
    return name ? normalizeIntentText(name) : [];
  });
  return names.length > 0 ? `(?:${names.join('|')})(?:en?|ya|ye)?` : '(?!)';
}
