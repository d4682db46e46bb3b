/**
 * What a message can be about, in English and Turkish. A topic is matched against the normalized
 * message; the two that also keep a group from being trimmed meet it as it was typed.
 */

const wordsLike = (...words: string[]) => new RegExp(`\\b(?:${words.join('|')})\\b`, 'i');

/** Words that hardly a question lacks in German, Spanish, French and Portuguese. */
const FOREIGN_WORDS = wordsLike(
  'der|das|und|ist|sind|wie|wir|ich|mein\\w*|unser\\w*|haben|fur|welche\\w*|warum|zeige?|viele?',
  'el|los|las|que|cuant\\w*|como|nuestr\\w*|por|para|del|cual\\w*|tenemos|muestra\\w*',
  'le|les|des|combien|nous|notre|quel\\w*|pour|pourquoi|avec|montre\\w*',
  'quant\\w*|nossos?|nossas?|meus?|minhas?|qual|quais|nao|uma|mostr[ae]',
);

/** No topic is found in such a message, whatever it is about. */
export const isForeign = (text: string): boolean =>
  FOREIGN_WORDS.test(text) || /[^\p{Script=Latin}\p{N} ]/u.test(text);

/** Matches what any of them matches; a plain word matches anywhere, also within a longer one. */
export const anyOf = (...topics: (RegExp | string)[]) =>
  new RegExp(
    topics.map((topic) => (typeof topic === 'string' ? topic : topic.source)).join('|'),
    'i',
  );

/** Paid acquisition. Nothing else is paused here, and people call a campaign by its name alone. */
export const ADS_TOPIC = wordsLike(
  'ads?|ad ?(?:group|set|spend|account)s?|advert\\w*|campaigns?|reklam\\w*|kampanya\\w*',
  'spend\\w*|spent|budgets?|bids?|bidding|butce\\w*|teklif\\w*',
  'cp[aicmt]|cac|roas|cost per (?:install|acquisition|download|tap|click)',
  'paus\\w*|resum\\w*|durdur\\w*',
  'paid (?:installs?|downloads?|users?|traffic|acquisition|marketing)|user acquisition',
);

/** Revenue and subscriptions. */
export const MONEY_TOPIC = wordsLike(
  'revenues?|sales|earn\\w*|income|proceeds|money|monetiz\\w*|gelir\\w*|kazan\\w*|satis\\w*',
  'mrr|arr|arpp?u|ltv|lifetime value|pric(?:e|es|ed|ing)|offerings?|fiyat\\w*',
  'subscri\\w*|renew\\w*|paying|purchas\\w*|refund\\w*|billing|abone\\w*|iade\\w*',
  'trials?|churn\\w*|cancel\\w*|paywalls?|deneme\\w*|iptal\\w*',
);

/** What people do inside the app, and where they came from. */
export const ANALYTICS_TOPIC = wordsLike(
  'analytics|events?|funnels?|retention|retain\\w*|cohorts?|engagement|onboarding|analitik',
  'active (?:users?|devices?)|[dwm]au|sessions?|attribut\\w*|(?:deep ?)?links?',
  'etkinlik\\w*|huni\\w*|oturum\\w*|aktif kullanici\\w*|elde tutma',
);

/** Searching, news, a page to read. */
export const WEB_TOPIC = wordsLike(
  'web|internet\\w*|online|google (?:it|for)|search (?:for|the)|look up|research|haber\\w*|arastir\\w*',
  'news|articles?|blogs?|reddit|forums?|urls?|links?|https?|www',
  '(?:web|this|that|landing) ?(?:site|page)s?',
);

/** Store creatives, the app's or a competitor's. */
export const SCREENSHOT_TOPIC = wordsLike(
  'screen ?shots?|icons?|creatives?|visuals?|images?|pictures?|preview videos?|ppo',
  'product pages?|ekran goruntu\\w*|gorsel\\w*|ikon\\w*|simge\\w*',
);

/** What is to happen later, or again and again. */
export const ROUTINE_TOPIC = wordsLike(
  'schedul\\w*|remind\\w*|routines?|recurring|regularly|automatically|follow ?ups?|hatirlat\\w*|rutin\\w*',
  '(?:every|each) (?:\\w+ )?(?:hour|day|morning|noon|evening|night|week|month|quarter|\\w+day)s?|hourly|daily|weekly|monthly',
  'tomorrow|next (?:week|month|\\w+day)|later|in (?:an?|\\w+) (?:hour|day|week|month)s?|check (?:back|again)|keep an eye',
  'her (?:gun|sabah|aksam|hafta|ay)|gunluk|haftalik|yarin|sonra',
);

/** What the company has and pays. */
export const FINANCE_TOPIC = wordsLike(
  'financ\\w*|cash|bank|burn\\w*|runway|costs?|bills?|expens\\w*|margins?|profit\\w*|thresholds?',
  'nakit|banka|gider\\w*|maliyet\\w*|fatura\\w*|kar(?:li\\w*)?',
);

/** How searches in the stores go. */
export const KEYWORD_TOPIC = wordsLike(
  'keywords?|aso|rank\\w*|search (?:terms?|volumes?|demand|results?)|trending|popularity',
  'anahtar kelime\\w*|siralama\\w*|arama\\w*',
);

/** The app's texts in other languages. */
export const LOCALIZATION_TOPIC = wordsLike(
  'locali[sz]\\w*|locales?|translat\\w*|languages?|metadata|descriptions?|subtitles?',
  'german|french|spanish|italian|portuguese|dutch|turkish|japanese|korean|chinese|arabic|russian',
  'cevir\\w*|ceviri\\w*|dil(?:e|i|ler\\w*)?|yerellestir\\w*|aciklama\\w*',
);

/** What was reported before. */
export const REPORT_TOPIC = wordsLike(
  'reports?|reported|brief(?:s|ings?)?|audits?|you (?:said|wrote|told)',
  'rapor\\w*|brifing\\w*|ozet\\w*',
);

/** The owner's notes, and what may stand in them. */
export const DOCUMENT_TOPIC = wordsLike(
  'documents?|docs?|notes?|files?|folders?|librar(?:y|ies)|writ(?:e|es|ing|ten)|wrote|interviews?|research',
  'strateg\\w*|positioning|roadmap|decisions?|decided?|plan(?:s|ned)?|pric(?:e|es|ing)',
  'belge\\w*|dosya\\w*|notlar\\w*|strateji\\w*|karar\\w*|yaz(?:di|dim|ili)\\w*',
);

/** How AI assistants mention or recommend the app. */
export const AI_VISIBILITY_TOPIC = wordsLike(
  'ai[ -](?:visib\\w*|search\\w*|answers?|assistants?|chat\\w*|overviews?|mentions?|models?|recommend\\w*)',
  'chat ?gpt|claude|gemini|perplexity|llms?|mind ?share|yapay zek\\w*',
);

/** Communities where people ask for what the app does. */
export const GROWTH_TOPIC = wordsLike(
  'growth|reddit|subreddits?|communit(?:y|ies)|opportunit(?:y|ies)|intent patterns?',
  'scheduled posts?|buyume\\w*|topluluk\\w*|firsat\\w*',
);
