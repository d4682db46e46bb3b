/**
 * What a message can be about, in the languages that the co-founder writes: English and Turkish, then
 * German, Spanish with Portuguese, French, and Japanese. A topic is matched against the normalized
 * message; those that also keep a group from being trimmed meet it as it was typed too.
 */

const wordsLike = (...words: string[]) => new RegExp(`\\b(?:${words.join('|')})\\b`, 'i');

/** Words that hardly a question lacks in Italian and Dutch. */
const FOREIGN_WORDS = wordsLike(
  'abbiamo|nostr[aeio]|dell[aeo]|degli|gli|miei|mie|vanno|perche|quali',
  'het|een|hoeveel|onze|mijn|wij|hebben|zijn|waarom',
);

/** Japanese is told from Chinese by its syllables. */
const isJapanese = (text: string) => /[\p{Script=Hiragana}\p{Script=Katakana}]/u.test(text);

/** No topic is found in such a message, whatever it is about. */
export const isForeign = (text: string): boolean =>
  FOREIGN_WORDS.test(text) || (/[^\p{Script=Latin}\p{N} ]/u.test(text) && !isJapanese(text));

/** Matches what any of them matches; a plain word matches anywhere, also within a longer one. */
export const anyOf = (...topics: (RegExp | string)[]) =>
  new RegExp(
    topics.map((topic) => (typeof topic === 'string' ? topic : topic.source)).join('|'),
    'i',
  );

/** Paid acquisition. Nothing else is paused here, and people call a campaign by its name alone. */
export const ADS_TOPIC = anyOf(
  wordsLike(
    'ads?|ad ?(?:group|set|spend|account)s?|advert\\w*|campaigns?|reklam\\w*|kampanya\\w*',
    'spend\\w*|spent|budgets?|bids?|bidding|butce\\w*|teklif\\w*',
    'cp[aicmt]|cac|roas|cost per (?:install|acquisition|download|tap|click)',
    'paus\\w*|resum\\w*|durdur\\w*',
    'paid (?:installs?|downloads?|users?|traffic|acquisition|marketing)|user acquisition',
    '\\w*anzeigen?|\\w*werbung|werbe\\w*|kampagnen?|\\w*ausgaben|ausgegeben|gebote?|kostet',
    'anuncios?|publici\\w*|campan(?:as?|has?)|gast(?:o|a|e)\\w*|presupuestos?|orcamentos?|pujas?|lances',
    '[dl]?annonces?|pubs?|campagnes?|depens[eo]\\w*|[dl]?encheres?|reanud\\w*|retom\\w*',
    'kosten (?:pro|je)|cost[eo]s? por|custos? por|couts? (?:par|dacquisition)|cuesta|custa|coute',
  ),
  '広告|キャンペーン|予算|入札|出稿|単価',
);

/** Revenue and subscriptions. */
export const MONEY_TOPIC = anyOf(
  wordsLike(
    'revenues?|sales|earn\\w*|income|proceeds|money|monetiz\\w*|gelir\\w*|kazan\\w*|satis\\w*',
    'mrr|arr|arpp?u|ltv|lifetime value|pric(?:e|es|ed|ing)|offerings?|fiyat\\w*',
    'subscri\\w*|renew\\w*|paying|purchas\\w*|refund\\w*|billing|abone\\w*|iade\\w*',
    'trials?|churn\\w*|cancel\\w*|paywalls?|deneme\\w*|iptal\\w*',
    'customers?|worth|musteri\\w*|kund(?:e|en)|clientes?|clients?',
    '\\w*umsatz\\w*|\\w*einnahmen|eingenommen|erlose?|verdien\\w*|\\w*verkauf\\w*|geld|\\w*preise?',
    '\\w*abos?|[dl]?abonn\\w*|(?:ge)?kundig\\w*|erstatt\\w*|gekauft|\\w*kaufe?|testphasen?|zahlende\\w*',
    'ingresos?|gan(?:o|a|e|h)\\w*|receitas?|faturam\\w*|ventas?|vendas?|dinero|dinheiro|preci?os?',
    'suscri\\w*|assin\\w*|reembols\\w*|compras?|compra(?:do|ron|ram)|pruebas?|testes? gratis|paga[nm]',
    'revenu\\w*|recettes?|chiffre daffaires|gagn\\w*|ventes?|[dl]?argent|prix|payants?',
    'desabonn\\w*|resili\\w*|annul\\w*|rembours\\w*|[dl]?achats?|[dl]?essais?',
  ),
  '売上|売り上げ|収益|収入|稼|課金|価格|値段|料金|購読|サブスク|解約|返金|購入|トライアル|有料|顧客',
);

/** What people do inside the app, and where they came from. */
export const ANALYTICS_TOPIC = anyOf(
  wordsLike(
    'analytics|events?|funnels?|retention|retain\\w*|cohorts?|engagement|onboarding|analitik',
    'active (?:users?|devices?)|[dwm]au|sessions?|attribut\\w*|(?:deep ?)?links?',
    'etkinlik\\w*|huni\\w*|oturum\\w*|aktif kullanici\\w*|elde tutma',
    'sitzung\\w*|ereignis\\w*|trichter|kohorten?|aktiven? nutzer\\w*|nutzerbindung',
    'sesion(?:es)?|sess(?:ao|oes)|eventos?|embudos?|funil|funis|retenc(?:ion|ao)|coh?ortes?',
    'usuari[oa]s ac?tiv[oa]s|[dl]?utilisateurs actifs|[dl]?evenements?|[dl]?entonnoirs?',
  ),
  'アクティブ|継続率|リテンション|ファネル|セッション|イベント',
);

/** Searching, news, a page to read. */
export const WEB_TOPIC = anyOf(
  wordsLike(
    'web|internet\\w*|online|google (?:it|for)|search (?:for|the)|look up|research|haber\\w*|arastir\\w*',
    'news|articles?|blogs?|reddit|forums?|urls?|links?|https?|www',
    '(?:web|this|that|landing) ?(?:site|page)s?',
    'presse|nachrichten|artikel|recherch\\w*|(?:im|ins) netz|\\w*webseiten?|googel\\w*',
    'prensa|imprensa|noticias?|articulos?|artigos?|investig\\w*|pesquis\\w*|sitios?|paginas?',
    'actualites?|actus?|sites?|en ligne|en linea',
  ),
  'ウェブ|ネット|ニュース|記事|調べ|検索して|サイト|ブログ|報道',
);

/** Store creatives, the app's or a competitor's. */
export const SCREENSHOT_TOPIC = anyOf(
  wordsLike(
    'screen ?shots?|icons?|creatives?|visuals?|images?|pictures?|preview videos?|ppo',
    'product pages?|ekran goruntu\\w*|gorsel\\w*|ikon\\w*|simge\\w*',
    'bildschirmfotos?|\\w*bild(?:er\\w*)?|\\w*symbole?|grafik\\w*|produktseiten?',
    'capturas?|imagen(?:es)?|image(?:m|ns)|iconos?|l?icones?|captures? decran|visuels?',
  ),
  'スクリーンショット|スクショ|アイコン|画像|プレビュー',
);

/** What is to happen later, or again and again. */
export const ROUTINE_TOPIC = anyOf(
  wordsLike(
    'schedul\\w*|remind\\w*|routines?|recurring|regularly|automatically|follow ?ups?|hatirlat\\w*|rutin\\w*',
    '(?:every|each) (?:\\w+ )?(?:hour|day|morning|noon|evening|night|week|month|quarter|\\w+day)s?|hourly|daily|weekly|monthly',
    'tomorrow|next (?:week|month|\\w+day)|later|in (?:an?|\\w+) (?:hour|day|week|month)s?|check (?:back|again)|keep an eye',
    'her (?:gun|sabah|aksam|hafta|ay)|gunluk|haftalik|yarin|sonra',
    'erinner\\w*|jede[nrs]? \\w+|taglich\\w*|wochentlich\\w*|monatlich\\w*|regelma\\w*|automatisch',
    'morgen|spater|nachste[nrs]? \\w+|in \\w+ (?:stunden?|tagen?|wochen?|monaten?)',
    'recuerd\\w*|recordatorios?|lembr\\w*|cada \\w+|tod[ao]s (?:[ao]s|los|las) \\w+|automatica\\w*',
    'diari\\w+|semana(?:l\\w*|is)|mensu?[ae]l\\w*|manana|amanha|luego|depois|ma[is]s? tarde|proxim[ao] \\w+',
    'rappel\\w*|chaque \\w+|tou(?:s|tes) les \\w+|quotidien\\w*|hebdomadaire\\w*|automatique\\w*',
    'demain|plus tard|prochaine?|planifi\\w*|program(?:ar?|e)|agend(?:ar|e)',
  ),
  '毎[日週月朝晩時]|明日|来週|来月|後で|あとで|リマインド|思い出させ|定期|自動|スケジュール',
);

/** What the company has and pays. */
export const FINANCE_TOPIC = anyOf(
  wordsLike(
    'financ\\w*|cash|bank|burn\\w*|runway|costs?|bills?|expens\\w*|margins?|profit\\w*|thresholds?',
    'nakit|banka|gider\\w*|maliyet\\w*|fatura\\w*|kar(?:li\\w*)?',
    'finan[cz]\\w*|\\w*kosten|bargeld|konto|rechnung\\w*|\\w*ausgaben|gewinn\\w*|margen?',
    'efectivo|caixa|banc[oa]|cost[eo]s?|custos?|gastos?|despesas?|fac?turas?|beneficios?|lucr\\w*',
    'tresorerie|banque|couts?|factures?|depenses?|benefices?|marges?|margem|margens',
  ),
  '財務|現金|銀行|費用|経費|コスト|請求|利益|資金',
);

/** How searches in the stores go. */
export const KEYWORD_TOPIC = anyOf(
  wordsLike(
    'keywords?|aso|rank\\w*|search (?:terms?|volumes?|demand|results?)|trending|popularity',
    'anahtar kelime\\w*|siralama\\w*|arama\\w*',
    'schlusselw\\w*|stichw\\w*|such(?:begriff|wort|worter|volumen|ergebnis)\\w*|platzierung\\w*',
    'palabras? clave|palavras? chaves?|posicion\\w*|posic(?:ao|oes)|busquedas?|buscas?',
    'mots? cles?|classements?|recherches?',
  ),
  'キーワード|順位|ランキング|検索',
);

/** The app's texts in other languages. */
export const LOCALIZATION_TOPIC = anyOf(
  wordsLike(
    'locali[sz]\\w*|locales?|translat\\w*|languages?|metadata|descriptions?|subtitles?',
    'german|french|spanish|italian|portuguese|dutch|turkish|japanese|korean|chinese|arabic|russian',
    'cevir\\w*|ceviri\\w*|dil(?:e|i|ler\\w*)?|yerellestir\\w*|aciklama\\w*',
    'ubersetz\\w*|sprachen?|lokalisier\\w*|\\w*beschreibung\\w*|untertitel|metadaten',
    'tradu\\w*|idiomas?|descripci\\w*|descric\\w*|subtitulos?|metada[td]os',
    'langues?|sous titres?|metadonnees',
  ),
  '翻訳|言語|ローカライズ|説明文|サブタイトル|メタデータ',
);

/** What was reported before. */
export const REPORT_TOPIC = anyOf(
  wordsLike(
    'reports?|reported|brief(?:s|ings?)?|audits?|you (?:said|wrote|told)',
    'rapor\\w*|brifing\\w*|ozet\\w*',
    '\\w*berichte?|zusammenfass\\w*|informes?|resumen|resumos?|relatorios?|rapports?|resumes?',
  ),
  'レポート|報告|ブリーフィング|要約',
);

/** The owner's notes, and what may stand in them. */
export const DOCUMENT_TOPIC = anyOf(
  wordsLike(
    'documents?|docs?|notes?|files?|folders?|librar(?:y|ies)|writ(?:e|es|ing|ten)|wrote|interviews?|research',
    'strateg\\w*|positioning|roadmap|decisions?|decided?|plan(?:s|ned)?|pric(?:e|es|ing)',
    'belge\\w*|dosya\\w*|notlar\\w*|strateji\\w*|karar\\w*|yaz(?:di|dim|ili)\\w*',
    'dokument\\w*|datei(?:en)?|notiz\\w*|ordner|entsch(?:ei|ie)d\\w*|(?:ge)?schr(?:ei|ie)b\\w*',
    'documentos?|archivos?|arquivos?|notas?|carpetas?|estrateg\\w*|deci[ds]\\w*|escri\\w*|escrev\\w*',
    'fichiers?|dossiers?|ecri\\w*|\\w*preise?|preci?os?|prix',
  ),
  'ドキュメント|文書|書類|メモ|ファイル|フォルダ|戦略|決め|決定|書い|価格',
);

/** How AI assistants mention or recommend the app. */
export const AI_VISIBILITY_TOPIC = anyOf(
  wordsLike(
    'ai[ -](?:visib\\w*|search\\w*|answers?|assistants?|chat\\w*|overviews?|mentions?|models?|recommend\\w*)',
    'chat ?gpt|claude|gemini|perplexity|llms?|mind ?share|yapay zek\\w*',
    'ki[ -](?:such\\w*|antwort\\w*|assistent\\w*|chat\\w*|modell\\w*|sichtbar\\w*)|kunstliche intelligenz',
    'inteligencia artificial|intelligence artificielle|(?:de|da|na|la|con|com|par) ia|[dl]ia|die ki',
  ),
  '生成ai|ai(?:検索|の回答|アシスタント|チャット)',
);

/** Communities where people ask for what the app does. */
export const GROWTH_TOPIC = anyOf(
  wordsLike(
    'growth|reddit|subreddits?|communit(?:y|ies)|opportunit(?:y|ies)|intent patterns?',
    'scheduled posts?|buyume\\w*|topluluk\\w*|firsat\\w*',
    'wachstum\\w*|gelegenheit\\w*|chancen?|crecimiento|crescimento|croissance',
    'comunidad\\w*|communaut\\w*|oportunidad\\w*|opportunites?',
  ),
  '成長|コミュニティ|機会|チャンス',
);

/** Other makers of apps like the owner's. */
export const COMPETITOR_TOPIC = anyOf(
  wordsLike('compet\\w*|rakip\\w*|konkurr\\w*|wettbewerb\\w*|concurren\\w*|concorren\\w*'),
  '競合|ライバル',
);
