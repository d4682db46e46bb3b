/** What the database holds. `npm run check` writes this file from the SQL beside it; nobody edits it. */

type Table<
  Row,
  /** What every new row must have. */
  Required extends keyof Row,
  /** What the database alone writes. */
  Computed extends keyof Row,
  Relationships,
> = {
  /**
   * Reads hand this back unchanged, so a column typed with null here has to be checked before use.
   * Columns typed unknown hide their own nullability, because unknown already covers null, and
   * they have to be narrowed before a property can be read.
   */
  Row: Row;
  /**
   * The required keys sit in both halves of the intersection, once mandatory and once optional,
   * and mandatory wins. For ai_chat_messages this gives user_id and role as a must, with id,
   * content and created_at free to be left out. A key named in both Required and Computed would
   * still be demanded by the first half, so the two lists have to stay disjoint.
   */
  Insert: Pick<Row, Required> & Partial<Omit<Row, Computed>>;
  /**
   * Key columns such as id or owner_email can be changed as far as this type goes, and an empty
   * object passes too. Leaving a column out and setting it to null differ: the first says nothing
   * about the column, the second writes null and compiles where Row allows null.
   */
  Update: Partial<Omit<Row, Computed>>;
  /**
   * The tuple is passed through with its literal types intact, so the compiler can match a
   * referenced table by its exact name. Most entries below pass an empty tuple, which tells the
   * type system of no foreign key, even where a column name ends in _id.
   */
  Relationships: Relationships;
};

/**
 * No value can be given for never, so an insert or update against a view stops at compile time
 * instead of at the database. Reads work as they do for a table because the four property names
 * are the same.
 */
type View<Row> = { Row: Row; Insert: never; Update: never; Relationships: [] };

/**
 * This is the one type the module exports; Table and View stay local helpers. It is erased at
 * compile time, so nothing here checks data at run time: a row that differs from its Row type
 * reaches the caller unnoticed. A few functions further down refer back to it by name to reuse a
 * table's Row.
 */
export type DatabaseSchema = {
  /**
   * Each property name is the table name as a query spells it. The second type argument lists the
   * columns an insert must carry, the third those it may not carry. A column that is neither
   * nullable nor required can still be left out of an insert, although it reads back as non-null.
   */
  Tables: {
    ai_chat_messages: Table<
      {
        id: string;
        user_id: string;
        /**
         * A plain string, not a union, so a misspelt role compiles. Code that branches on it needs
         * a fallback branch for values it does not know.
         */
        role: string;
        content: string | null;
        created_at: string;
      },
      'user_id' | 'role',
      never,
      []
    >;
    /**
     * An answer is tied to its run by run_id, which an insert has to bring, while prompt_id and
     * intent_id may be null. The id is a number and is not marked as computed, so an insert may
     * leave it out or set it. Its type is the one answer_id has in ai_visibility_app_mentions.
     */
    ai_visibility_answers: Table<
      {
        id: number;
        owner_email: string;
        app_id: string;
        country: string;
        model_slug: string;
        run_id: string;
        prompt_id: string | null;
        intent_id: string | null;
        status: string;
        fetched_at: string;
        raw_text: string | null;
        model_id: string | null;
        citations: unknown;
      },
      'owner_email' | 'app_id' | 'model_slug' | 'run_id' | 'status',
      never,
      []
    >;
    ai_visibility_app_mentions: Table<
      {
        id: number;
        owner_email: string;
        app_id: string;
        country: string;
        model_slug: string;
        /**
         * Required on insert and numeric, so the answer has to be stored and its id known before
         * its mentions can be written. Relationships is empty here, which means the types do not
         * connect this column to ai_visibility_answers.
         */
        answer_id: number;
        prompt_id: string | null;
        intent_id: string | null;
        position: number | null;
        app_name_raw: string;
        /**
         * Nullable, while app_name_raw is required, so a mention can be kept with just the name as
         * it was found. Grouping by this column puts such mentions under one null key; fall back
         * to app_name_raw to tell them apart.
         */
        resolved_track_id: string | null;
        is_owner_app: boolean;
        fetched_at: string;
        sentiment: number | null;
        citation_index: number | null;
      },
      'owner_email' | 'app_id' | 'model_slug' | 'answer_id' | 'app_name_raw',
      never,
      []
    >;
    /**
     * Required is never, so the mandatory half of Insert is empty and even an empty object
     * compiles. The compiler therefore gives no warning when a row is written without app_name or
     * country.
     */
    ai_visibility_app_resolutions: Table<
      {
        id: number;
        resolved_track_id: string | null;
        resolution_meta: unknown;
        app_name: string | null;
        country: string | null;
      },
      never,
      never,
      []
    >;
    /**
     * There is no id column, so a row has to be addressed by its owner, app and country. Country
     * may be left out of an insert although it is non-null on read, so name it explicitly when
     * settings for a particular country are meant.
     */
    ai_visibility_app_settings: Table<
      {
        owner_email: string;
        app_id: string;
        country: string;
        language: string | null;
        enabled: boolean;
        models: string[] | null;
        scan_cadence_days: number | null;
        next_scan_at: string | null;
        last_scan_at: string | null;
        last_bootstrap_at: string | null;
        /**
         * This has three states where enabled has two. A test for falsiness treats null like
         * false, while a comparison with false lets null through, so pick the one that fits the
         * meaning wanted for an unset choice.
         */
        weekly_digest_enabled: boolean | null;
      },
      'owner_email' | 'app_id',
      never,
      []
    >;
    /**
     * The timestamps shipped_at and verified_at are separate from status, and the type does not
     * tie them together. A row may hold one status with either timestamp null, so code that sorts
     * or subtracts the dates has to check them itself. Both baseline and result are unknown and
     * need narrowing before they are compared.
     */
    ai_visibility_fixes: Table<
      {
        id: string;
        owner_email: string;
        app_id: string;
        title: string;
        kind: string | null;
        status: string;
        target_prompt: string | null;
        shipped_at: string | null;
        verified_at: string | null;
        created_at: string;
        country: string;
        intent_id: string | null;
        rationale: string | null;
        target_url: string | null;
        baseline: unknown;
        result: unknown;
      },
      'owner_email' | 'app_id' | 'title',
      never,
      []
    >;
    ai_visibility_intents: Table<
      {
        id: string;
        owner_email: string;
        app_id: string;
        country: string;
        language: string | null;
        label: string;
        description: string | null;
        status: string;
        source: string | null;
        fingerprint: string | null;
        created_at: string;
      },
      'owner_email' | 'app_id' | 'label',
      never,
      []
    >;
    /**
     * Only text is required, and owner_email and app_id may be null, so a prompt can exist without
     * an owner. An SQL equality test does not match null, so a filter on one owner's address
     * leaves such prompts out; ask for null separately when they are wanted.
     */
    ai_visibility_prompts: Table<
      {
        id: string;
        text: string;
        owner_email: string | null;
        app_id: string | null;
        country: string | null;
        intent_id: string | null;
        style: string | null;
        source: string | null;
        status: string;
        created_at: string;
      },
      'text',
      never,
      []
    >;
    /**
     * Counts and completion are filled in apart from the insert, which needs just the owner and
     * the app. With prompts_total 20, answers_ok 17 and answers_failed 2, one prompt is
     * unaccounted for; with a null in any of the three that sum cannot be made, and null should
     * not be read as zero.
     */
    ai_visibility_runs: Table<
      {
        id: string;
        owner_email: string;
        app_id: string;
        country: string;
        trigger_source: string | null;
        models: string[] | null;
        status: string;
        prompts_total: number | null;
        answers_ok: number | null;
        answers_failed: number | null;
        started_at: string;
        completed_at: string | null;
        degraded_reason: string | null;
      },
      'owner_email' | 'app_id',
      never,
      []
    >;
    /**
     * The day is given by the caller as a string in date. Because intent_id is nullable, one
     * owner, app, model and day can have several rows, some with an intent and some without, so
     * choose one kind before adding up, or the same prompts may be counted more than once.
     */
    ai_visibility_scores_daily: Table<
      {
        id: number;
        owner_email: string;
        app_id: string;
        country: string;
        model_slug: string;
        date: string;
        intent_id: string | null;
        ai_visibility_score: number | null;
        ai_visibility_grade: string | null;
        visibility_pct: number | null;
        sentiment_avg: number | null;
        position_avg: number | null;
        prompts_total: number | null;
        prompts_with_owner: number | null;
        top_competitors: unknown;
      },
      'owner_email' | 'app_id' | 'model_slug' | 'date',
      never,
      []
    >;
    /**
     * Links an app_id to an analytics_app_id, two string ids that the compiler cannot tell apart.
     * Swapping them in an insert type-checks, so take care over the order when copying values from
     * one to the other.
     */
    analytics_cloud_apps: Table<
      {
        owner_email: string;
        app_id: string;
        analytics_app_id: string;
        platform: string | null;
      },
      'owner_email' | 'app_id' | 'analytics_app_id',
      never,
      []
    >;
    analytics_cloud_tenants: Table<
      {
        owner_email: string;
        tenant_id: string;
      },
      'owner_email' | 'tenant_id',
      never,
      []
    >;
    /**
     * Only id is typed, so this entry supports counting rows or checking that one exists, and
     * reading another property fails to compile. The other single-column entries in this type
     * behave the same way. Their insert type is an object with an optional id.
     */
    analytics_signal_configs: Table<
      {
        id: string;
      },
      never,
      never,
      []
    >;
    analytics_signal_deliveries: Table<
      {
        id: string;
      },
      never,
      never,
      []
    >;
    analytics_superwall_webhooks: Table<
      {
        id: string;
      },
      never,
      never,
      []
    >;
    /**
     * The row has a hash and a prefix but no column for the key itself. Finding a key therefore
     * means hashing the presented value in the same way as when the row was written and comparing
     * with key_hash.
     */
    api_keys: Table<
      {
        id: string;
        key_hash: string;
        key_prefix: string | null;
        owner_email: string;
        owner_name: string | null;
        is_active: boolean;
        /**
         * Separate from is_active: a row can be active with an expiry in the past, or inactive
         * with none. A test of one column does not cover the other, and null has to be handled
         * before the value is parsed as a date.
         */
        expires_at: string | null;
        scopes: string[] | null;
        created_at: string;
      },
      'key_hash' | 'owner_email',
      never,
      []
    >;
    app_brand_terms: Table<
      {
        id: string;
      },
      never,
      never,
      []
    >;
    /**
     * The function record_app_explorer_history returns a row of this table, or null. Since
     * last_viewed_at is a non-null string that an insert may omit, a direct update of an existing
     * row has to set it explicitly if the view should count as recent.
     */
    app_explorer_history: Table<
      {
        id: string;
        user_id: string;
        app_id: string;
        platform: string | null;
        title: string | null;
        developer: string | null;
        icon_url: string | null;
        country: string | null;
        last_viewed_at: string;
      },
      'user_id' | 'app_id',
      never,
      []
    >;
    /**
     * Rows belong to a user_app_id, not to a store app id, and there is no user column here, so
     * ownership has to be found through that id. The rank and score columns are nullable; sorting
     * needs a decision on where null goes, because JavaScript coerces null to 0 in a numeric
     * comparison and would put it first.
     */
    app_keyword_rankings: Table<
      {
        id: string;
        user_app_id: string;
        keyword: string;
        country: string;
        rank: number | null;
        is_new: boolean | null;
        volume_score: number | null;
        difficulty: number | null;
        opportunity: number | null;
        rank_change_7d: number | null;
        is_dismissed: boolean;
      },
      'user_app_id' | 'keyword' | 'country',
      never,
      []
    >;
    app_keyword_suggestions: Table<
      {
        id: string;
      },
      never,
      never,
      []
    >;
    /**
     * Both user_app_id and user_id are required, and the type does not check that they belong
     * together. The text columns may be null on their own, so a locale can be saved with a title
     * and no description; a null text is not the same as an empty one.
     */
    app_localizations: Table<
      {
        id: string;
        user_app_id: string;
        user_id: string;
        locale: string;
        status: string;
        source: string | null;
        source_locale: string | null;
        title: string | null;
        subtitle: string | null;
        keywords: string | null;
        promotional_text: string | null;
        description: string | null;
        whats_new: string | null;
        published_at: string | null;
        created_at: string;
        updated_at: string;
      },
      'user_app_id' | 'user_id' | 'locale',
      never,
      []
    >;
    app_store_app_iaps: Table<
      {
        id: string;
      },
      never,
      never,
      []
    >;
    /**
     * Platform, app_id, country and device are all required, so one app can take several rows: two
     * countries on two devices make four. A lookup by app_id alone can return more than one row,
     * with titles that differ by country.
     */
    app_store_apps: Table<
      {
        platform: string;
        app_id: string;
        country: string;
        device: string;
        title: string | null;
        developer: string | null;
        icon_url: string | null;
        metadata_json: unknown;
        updated_at: string;
      },
      'platform' | 'app_id' | 'country' | 'device',
      never,
      []
    >;
    /**
     * A keyword belongs to a cluster within a country, since all three columns are required
     * together. The label is nullable, so display code needs something to show for a cluster that
     * has an id and no label.
     */
    app_store_keyword_clusters: Table<
      {
        country: string;
        keyword: string;
        cluster_id: string;
        cluster_label: string | null;
        updated_at: string;
      },
      'country' | 'keyword' | 'cluster_id',
      never,
      []
    >;
    app_store_keyword_embeddings: Table<
      {
        id: string;
      },
      never,
      never,
      []
    >;
    /**
     * Adds the keyword to the four columns that identify an app in app_store_apps. An insert may
     * omit scraped_at, yet it reads back non-null, so repeated checks of one keyword can be put in
     * time order. A null rank means no number was stored; treating it as 0 would place it above
     * rank 1.
     */
    app_store_keyword_ranks: Table<
      {
        platform: string;
        app_id: string;
        country: string;
        device: string;
        keyword: string;
        scraped_at: string;
        rank: number | null;
        result_count: number | null;
        top_app_reviews: number | null;
      },
      'platform' | 'app_id' | 'country' | 'device' | 'keyword',
      never,
      []
    >;
    /**
     * This holds searches for a keyword without reference to a particular app, which is why no
     * app_id is present. The apps found sit in top_apps, typed unknown, so check that it is an
     * array before looping over it.
     */
    app_store_keyword_searches: Table<
      {
        platform: string;
        country: string;
        keyword: string;
        searched_at: string;
        result_count: number | null;
        top_apps: unknown;
      },
      'platform' | 'country' | 'keyword',
      never,
      []
    >;
    app_store_keyword_stats: Table<
      {
        platform: string;
        country: string;
        keyword: string;
        /**
         * Part of the required set, so one keyword in one country may have a row for each source.
         * A lookup by platform, country and keyword alone can give two rows with different
         * volume_score values; name the source when a single row is expected.
         */
        metrics_source: string;
        volume_score: number | null;
        difficulty: number | null;
        diversity: number | null;
        volatility: number | null;
        dominance: number | null;
        opportunity: number | null;
        result_count: number | null;
        top_app_rating: number | null;
        top_app_reviews: number | null;
        updated_at: string;
      },
      'platform' | 'country' | 'keyword' | 'metrics_source',
      never,
      []
    >;
    app_store_keyword_suggestions_history: Table<
      {
        id: string;
      },
      never,
      never,
      []
    >;
    /**
     * The count is non-null and the last query time is nullable, so a row can exist for a keyword
     * that has no recorded query time. Order by last_queried_at with an explicit place for null if
     * the longest-waiting keywords should come first.
     */
    app_store_keywords_to_track: Table<
      {
        platform: string;
        country: string;
        keyword: string;
        query_count: number;
        last_queried_at: string | null;
      },
      'platform' | 'country' | 'keyword',
      never,
      []
    >;
    /**
     * An insert needs just user_app_id, although country and device are non-null too. Leaving
     * those out compiles, so the compiler does not warn when a listing for a second country is
     * written without saying which.
     */
    app_store_listings: Table<
      {
        id: string;
        user_app_id: string;
        country: string;
        device: string;
        listing: unknown;
        synced_at: string;
      },
      'user_app_id',
      never,
      []
    >;
    app_store_rank_change_events: Table<
      {
        id: string;
      },
      never,
      never,
      []
    >;
    app_timeline_events: Table<
      {
        id: string;
        user_id: string;
        user_app_id: string;
        /**
         * A number here, while many other tables, such as app_explorer_history, type app_id as a
         * string. Comparing the two with strict equality is false even for the same digits: 42 is
         * not '42'. Use user_app_id, required in this table, to tie an event to the user's app.
         */
        app_id: number | null;
        country: string | null;
        kind: string;
        field: string | null;
        significance: string | null;
        display: string | null;
        occurred_at: string;
        detected_at: string | null;
        ends_at: string | null;
        title: string | null;
        summary: string | null;
        body: string | null;
        before_value: string | null;
        after_value: string | null;
        source: string | null;
        payload: unknown;
      },
      'user_id' | 'user_app_id' | 'kind' | 'occurred_at',
      never,
      []
    >;
    /**
     * The caller supplies version_number, so the next value has to be worked out before the
     * insert: with versions 1 to 4 stored, the next is 5. As a number it sorts 9 before 10, which
     * a string version would not.
     */
    app_versions: Table<
      {
        id: string;
        user_app_id: string;
        user_id: string;
        version_number: number;
        title: string | null;
        subtitle: string | null;
        description: string | null;
        keywords: string | null;
        notes: string | null;
        status: string;
        released_at: string | null;
        created_at: string;
        updated_at: string;
        target_date: string | null;
        source: string | null;
        proposed_json: unknown;
        intelligence_json: unknown;
      },
      'user_app_id' | 'user_id' | 'version_number',
      never,
      []
    >;
    /**
     * An insert needs just the owner and the day; campaign_id may be null, so code that groups by
     * campaign has to expect a null key. Amounts such as spend and daily_budget depend on the
     * row's currency and should be added up within one currency.
     */
    apple_ads_campaign_daily_metrics: Table<
      {
        id: string;
        owner_email: string;
        metric_date: string;
        campaign_id: string | null;
        campaign_name: string | null;
        app_name: string | null;
        app_adam_id: string | null;
        status: string | null;
        display_status: string | null;
        serving_status: string | null;
        supply_sources: string | null;
        countries_or_regions: string | null;
        daily_budget: number | null;
        campaign_start_date: string | null;
        campaign_end_date: string | null;
        bidding_strategy: string | null;
        target_cpa: number | null;
        impressions: number | null;
        taps: number | null;
        installs: number | null;
        spend: number | null;
        currency: string | null;
        installs_tap_through: number | null;
        installs_view_through: number | null;
        new_downloads_total: number | null;
        redownloads_total: number | null;
        new_downloads_tap_through: number | null;
        redownloads_tap_through: number | null;
        new_downloads_view_through: number | null;
        redownloads_view_through: number | null;
        pre_orders_total: number | null;
        pre_orders_tap_through: number | null;
        pre_orders_view_through: number | null;
        /**
         * A daily average cannot be averaged again over several days. Spending 10 on 1,000
         * impressions is a CPM of 10, and 10 on 4,000 is 2.5; their mean is 6.25, but 20 spent on
         * 5,000 impressions is a CPM of 4. Recompute it from summed spend and impressions, and
         * guard against zero impressions.
         */
        avg_cpm: number | null;
        conversion_rate_tap_through: number | null;
      },
      'owner_email' | 'metric_date',
      never,
      []
    >;
    /**
     * Holds an id in private_key_secret_id, not the key, so removing this row says nothing about
     * the secret the id points to. Two error columns exist: last_error and ads_sync_error, which
     * goes with ads_sync_status. Clearing one leaves the other as it was.
     */
    apple_ads_credentials: Table<
      {
        id: string;
        owner_email: string;
        client_id: string | null;
        team_id: string | null;
        key_id: string | null;
        org_id: string | null;
        private_key_secret_id: string | null;
        last_verified_at: string | null;
        last_error: string | null;
        ads_sync_status: string | null;
        ads_sync_error: string | null;
        ads_last_synced_at: string | null;
        ads_last_synced_date: string | null;
        updated_at: string;
      },
      'owner_email',
      never,
      []
    >;
    /**
     * Two nullable text columns, keyword_text and keyword, stand side by side, and the type does
     * not say that they agree. The function apple_ads_keyword_sums returns keyword_text, so use
     * that column when its result has to be matched to rows here.
     */
    apple_ads_keyword_daily_metrics: Table<
      {
        id: string;
        owner_email: string;
        metric_date: string;
        campaign_id: string | null;
        campaign_name: string | null;
        app_adam_id: string | null;
        ad_group_id: string | null;
        ad_group_name: string | null;
        keyword_id: string | null;
        keyword_text: string | null;
        keyword: string | null;
        match_type: string | null;
        status: string | null;
        default_bid: number | null;
        impressions: number | null;
        taps: number | null;
        installs: number | null;
        spend: number | null;
        currency: string | null;
        installs_tap_through: number | null;
        installs_view_through: number | null;
        new_downloads_total: number | null;
        redownloads_total: number | null;
        new_downloads_tap_through: number | null;
        redownloads_tap_through: number | null;
        new_downloads_view_through: number | null;
        redownloads_view_through: number | null;
        pre_orders_total: number | null;
        pre_orders_tap_through: number | null;
        pre_orders_view_through: number | null;
        avg_cpm: number | null;
        conversion_rate_tap_through: number | null;
      },
      'owner_email' | 'metric_date',
      never,
      []
    >;
    /**
     * The term and the keyword that led to it are separate: search_term is one column, keyword_id
     * and keyword_text others, and each may be null. One keyword can therefore have many terms on
     * a day, and a total by keyword has to add up all their rows.
     */
    apple_ads_search_term_daily_metrics: Table<
      {
        id: string;
        owner_email: string;
        metric_date: string;
        campaign_id: string | null;
        campaign_name: string | null;
        app_adam_id: string | null;
        ad_group_id: string | null;
        ad_group_name: string | null;
        search_term: string | null;
        match_source: string | null;
        match_type: string | null;
        country_or_region: string | null;
        keyword_id: string | null;
        keyword_text: string | null;
        keyword: string | null;
        default_bid: number | null;
        impressions: number | null;
        taps: number | null;
        installs: number | null;
        spend: number | null;
        currency: string | null;
        installs_tap_through: number | null;
        installs_view_through: number | null;
        new_downloads_total: number | null;
        redownloads_total: number | null;
        new_downloads_tap_through: number | null;
        redownloads_tap_through: number | null;
        new_downloads_view_through: number | null;
        redownloads_view_through: number | null;
        pre_orders_total: number | null;
        pre_orders_tap_through: number | null;
        pre_orders_view_through: number | null;
        avg_cpm: number | null;
        conversion_rate_tap_through: number | null;
      },
      'owner_email' | 'metric_date',
      never,
      []
    >;
    apple_search_popularity: Table<
      {
        id: string;
      },
      never,
      never,
      []
    >;
    apple_search_popularity_coverage: Table<
      {
        id: string;
      },
      never,
      never,
      []
    >;
    asa_keyword_popularity: Table<
      {
        id: string;
      },
      never,
      never,
      []
    >;
    /**
     * Rows belong to a user_id, unlike the Apple ads tables, which use owner_email. The function
     * get_user_id_by_email takes an address and returns a string or null, which suits code that
     * starts from an address and has to read both groups.
     */
    asc_analytics_daily_metrics: Table<
      {
        user_id: string;
        app_apple_id: string;
        metric_date: string;
        impressions_total: number | null;
        /**
         * Unique counts do not add up over days. One person who appears on Monday and on Tuesday
         * counts once on each day, so the sum is 2 for a single person. A sum of this column is an
         * upper bound; impressions_total can be added without that problem.
         */
        impressions_unique: number | null;
        page_views_total: number | null;
        page_views_unique: number | null;
      },
      'user_id' | 'app_apple_id' | 'metric_date',
      never,
      []
    >;
    asc_analytics_source_metrics: Table<
      {
        user_id: string;
        app_apple_id: string;
        metric_date: string;
        /**
         * Non-null when read but not among the required columns, so an insert without it compiles.
         * Set it explicitly, since the source is what tells this table's rows for one app and day
         * apart.
         */
        source: string;
        impressions_total: number | null;
        impressions_unique: number | null;
        page_views_total: number | null;
        page_views_unique: number | null;
      },
      'user_id' | 'app_apple_id' | 'metric_date',
      never,
      []
    >;
    asc_app_index: Table<
      {
        id: string;
        owner_email: string;
        apple_app_id: string | null;
        bundle_id: string | null;
        app_name: string | null;
        sku: string | null;
        last_seen_at: string;
      },
      'owner_email',
      never,
      []
    >;
    /**
     * Country is required here, so the total for an app and day is spread over several rows. The
     * function asc_country_summary takes a user, an app and a date range and returns downloads and
     * revenue by country, which spares the caller from fetching the daily rows.
     */
    asc_country_metrics: Table<
      {
        user_id: string;
        app_apple_id: string;
        metric_date: string;
        country: string;
        downloads: number | null;
        revenue: number | null;
      },
      'user_id' | 'app_apple_id' | 'metric_date' | 'country',
      never,
      []
    >;
    /**
     * Four syncs report here through their own status and error columns: the general one,
     * analytics, reviews and subscription metrics. A failure in one can be recorded without
     * overwriting the state of the others. An update should name just the columns of the sync it
     * speaks for.
     */
    asc_credentials: Table<
      {
        id: string;
        owner_email: string;
        issuer_id: string | null;
        key_id: string | null;
        private_key_secret_id: string | null;
        vendor_number: string | null;
        sync_status: string | null;
        sync_error: string | null;
        /**
         * Kept apart from last_synced_at so that an attempt can be recorded without claiming
         * success. An attempt at noon with a last sync on the day before shows that the data is
         * older than the last try.
         */
        last_sync_attempt_at: string | null;
        last_synced_at: string | null;
        analytics_sync_status: string | null;
        analytics_sync_error: string | null;
        last_analytics_sync_attempt_at: string | null;
        reviews_sync_status: string | null;
        reviews_sync_error: string | null;
        last_reviews_sync_attempt_at: string | null;
        last_synced_reviews_at: string | null;
        subscription_metrics_sync_status: string | null;
        subscription_metrics_sync_error: string | null;
        last_subscription_metrics_sync_attempt_at: string | null;
        last_synced_metric_date: string | null;
        updated_at: string;
      },
      'owner_email',
      never,
      []
    >;
    /**
     * No currency column stands beside revenue, so the row cannot say what unit the amount is in,
     * and code that shows it has to know from elsewhere. Null and zero differ for the counts as
     * well: null is no figure, zero is a figure of none.
     */
    asc_daily_metrics: Table<
      {
        user_id: string;
        app_apple_id: string;
        metric_date: string;
        app_name: string | null;
        downloads: number | null;
        revenue: number | null;
        subscriptions: number | null;
        trials: number | null;
        iap_count: number | null;
        updated_at: string;
      },
      'user_id' | 'app_apple_id' | 'metric_date',
      never,
      []
    >;
    asc_metadata_locales: Table<
      {
        user_id: string;
        app_apple_id: string;
        locale: string | null;
      },
      'user_id' | 'app_apple_id',
      never,
      []
    >;
    asc_notification_events: Table<
      {
        id: string;
        owner_email: string;
        apple_app_id: string | null;
        notification_type: string | null;
        subtype: string | null;
        received_at: string;
      },
      'owner_email',
      never,
      []
    >;
    /**
     * The id is required, so the caller has to bring the review's own id instead of letting the
     * database make one. It is paired with user_id in the required set, so look a review up by
     * both.
     */
    asc_reviews: Table<
      {
        user_id: string;
        id: string;
        app_apple_id: string | null;
        rating: number | null;
        title: string | null;
        body: string | null;
        reviewer_nickname: string | null;
        territory: string | null;
        app_version: string | null;
        review_created_at: string | null;
        response_id: string | null;
        response_body: string | null;
        /**
         * The four response columns are separate nullable fields, so a review without a reply can
         * be stored as it is. Test response_id or response_body for null before showing a reply;
         * this state is a plain string and may hold values the caller does not know.
         */
        response_state: string | null;
        response_last_modified: string | null;
        updated_at: string;
      },
      'user_id' | 'id',
      never,
      []
    >;
    asc_subscription_events: Table<
      {
        id: string;
        owner_email: string;
        apple_app_id: string | null;
        occurred_at: string | null;
        notification_type: string | null;
        subtype: string | null;
        product_id: string | null;
        /**
         * An amount in cents has to be divided before display: 499 is 4.99 in a currency with two
         * decimals. The currency is nullable, so an amount can be present with no unit to show
         * beside it, and events in different currencies should not be summed.
         */
        price_cents: number | null;
        currency: string | null;
        storefront: string | null;
        original_transaction_id: string | null;
      },
      'owner_email',
      never,
      []
    >;
    /**
     * Daily counts such as trial_starts can be summed over a range, but mrr_usd, arpu_usd and
     * paying_subscribers describe a state on a day. Adding an MRR of 100 over 30 days gives 3,000,
     * which is not the monthly figure; take the value of one day or an average.
     */
    asc_subscription_metrics_daily: Table<
      {
        user_id: string;
        app_apple_id: string;
        metric_date: string;
        mrr_usd: number | null;
        arpu_usd: number | null;
        paying_subscribers: number | null;
        new_subscriptions: number | null;
        canceled_subscriptions: number | null;
        refunded_subscriptions: number | null;
        reactivated_subscriptions: number | null;
        trial_starts: number | null;
        trial_conversions: number | null;
        expired_subscriptions: number | null;
        billing_retries: number | null;
        churn_rate: number | null;
      },
      'user_id' | 'app_apple_id' | 'metric_date',
      never,
      []
    >;
    /**
     * The database alone assigns id, so it is absent from both Insert and Update, and an object
     * literal that sets it does not compile. A row read earlier has to lose its id before it is
     * written again. Repeated days are told apart by snapshot_date, which the caller supplies.
     */
    chart_snapshots: Table<
      {
        id: number;
        app_id: string;
        country: string;
        chart_type: string;
        rank: number | null;
        snapshot_date: string;
      },
      'app_id' | 'country' | 'chart_type' | 'snapshot_date',
      'id',
      []
    >;
    /**
     * An action has to arrive with a fingerprint and a payload, while status can be left to the
     * database. The payload is typed unknown, so the compiler insists that the key is present and
     * accepts whatever it holds, even undefined; check its shape against action_type before the
     * insert.
     */
    cofounder_actions: Table<
      {
        id: string;
        run_id: string | null;
        report_id: string | null;
        owner_email: string;
        app_id: string | null;
        fingerprint: string;
        action_type: string;
        payload: unknown;
        status: string;
        external_id: string | null;
        result_detail: string | null;
        applied_at: string | null;
        reviewed_at: string | null;
        last_error: string | null;
        last_error_at: string | null;
        /**
         * Distinct from status: this column and run_output carry the state of a run, with their
         * own check time in run_status_checked_at. An action can therefore have one status while
         * its run reports another, and code that polls the run should not overwrite status by
         * accident.
         */
        run_status: string | null;
        run_status_checked_at: string | null;
        run_output: string | null;
        created_at: string;
        updated_at: string;
      },
      'owner_email' | 'fingerprint' | 'action_type' | 'payload',
      never,
      []
    >;
    cofounder_agent_templates: Table<
      {
        id: string;
        slug: string;
        title: string;
        description: string | null;
        solution: string | null;
        base_agent_id: string | null;
        instructions: string | null;
        config: unknown;
        suggested_integrations: string[] | null;
        suggested_triggers: unknown;
        is_public: boolean | null;
        is_official: boolean | null;
        author_email: string | null;
        author_name: string | null;
        /**
         * The function increment_agent_template_use_count raises this count from a template id
         * alone. If two clients each read 5 and write back 6, one use is lost; asking the database
         * to add one avoids having to read the value first.
         */
        use_count: number;
        created_at: string;
        updated_at: string;
      },
      'slug' | 'title',
      never,
      []
    >;
    /**
     * Only the owner is required, so title, body and severity may all be null when an alert is
     * read. The arrays signal_ids and proposed_action_ids hold plain ids without a relationship
     * entry, so the rows they name have to be fetched separately and may no longer be there.
     */
    cofounder_alerts: Table<
      {
        id: string;
        owner_email: string;
        app_id: string | null;
        signal_ids: string[] | null;
        kinds: string[] | null;
        severity: string | null;
        status: string | null;
        title: string | null;
        body: string | null;
        channels: string[] | null;
        thread_id: string | null;
        proposed_action_ids: string[] | null;
        error: string | null;
        cost_usd: number | null;
        created_at: string;
        completed_at: string | null;
      },
      'owner_email',
      never,
      []
    >;
    /**
     * There is one required pair, owner and app, and no id column. Array columns such as core_jobs
     * may be null as well as empty, so loop over them with a fallback.
     */
    cofounder_app_profile: Table<
      {
        owner_email: string;
        app_id: string;
        product_one_liner: string | null;
        target_user: string | null;
        core_jobs: string[] | null;
        monetization: string | null;
        pricing_summary: string | null;
        key_differentiators: string[] | null;
        known_weaknesses: string[] | null;
        roadmap_focus: string | null;
        do_not_touch: string[] | null;
        source: string | null;
        confirmed_at: string | null;
        created_at: string;
        updated_at: string;
        /**
         * A list of plain strings that the compiler does not tie to the column names above.
         * Renaming a column leaves entries already stored here unchanged and raises no type error.
         */
        drafted_fields: string[] | null;
      },
      'owner_email' | 'app_id',
      never,
      []
    >;
    cofounder_ask_failures: Table<
      {
        id: string;
        owner_email: string;
        app_id: string | null;
        source_channel: string | null;
        question: string | null;
        error: string | null;
        created_at: string;
      },
      'owner_email',
      never,
      []
    >;
    /**
     * Question and answer are both nullable, so a thread can be stored before it has an answer.
     * Cost is given as cost_usd, a different unit from the micros columns of the growth and seo
     * tables; convert before adding them: 0.02 dollars is 20,000 micros.
     */
    cofounder_ask_threads: Table<
      {
        id: string;
        owner_email: string;
        app_id: string | null;
        report_id: string | null;
        question: string | null;
        answer: string | null;
        source_channel: string | null;
        context_used: unknown;
        llm_tokens: number | null;
        cost_usd: number | null;
        created_at: string;
      },
      'owner_email',
      never,
      []
    >;
    cofounder_commitments: Table<
      {
        id: string;
        owner_email: string;
        app_id: string | null;
        body: string;
        source: string | null;
        status: string;
        due_at: string | null;
        resolved_at: string | null;
        created_at: string;
        updated_at: string;
      },
      'owner_email' | 'body',
      never,
      []
    >;
    /**
     * The owner is the sole required column, and there is neither an id nor an app_id, so the
     * profile applies to the owner as a whole. What concerns a single app sits in
     * cofounder_app_profile, which adds app_id to the required columns.
     */
    cofounder_company_profile: Table<
      {
        owner_email: string;
        company_name: string | null;
        one_liner: string | null;
        website: string | null;
        stage: string | null;
        team_size: number | null;
        business_model: string | null;
        primary_markets: string[] | null;
        mission: string | null;
        company_values: string[] | null;
        icp: string | null;
        positioning: string | null;
        differentiators: string[] | null;
        brand_voice: string | null;
        constraints: string[] | null;
        source: string | null;
        confirmed_at: string | null;
        created_at: string;
        updated_at: string;
        drafted_fields: string[] | null;
      },
      'owner_email',
      never,
      []
    >;
    /**
     * Owner, app, competitor, country and day are all required, which lets one competitor have a
     * snapshot for each country and day. To find a change, compare rows that agree in the first
     * four and differ in snapshot_date; comparing across countries would report translations as
     * changes.
     */
    cofounder_competitor_snapshots: Table<
      {
        owner_email: string;
        app_id: string;
        competitor_id: string;
        /**
         * Written by the database alone, so an insert gives competitor_id and reads this value
         * back afterwards. It is a string here, while user_app_competitors and the competitor
         * tracking tables have a number under the same name; convert before comparing.
         */
        competitor_app_id: string | null;
        country: string;
        snapshot_date: string;
        name: string | null;
        developer: string | null;
        version: string | null;
        rating: number | null;
        review_count: number | null;
        subtitle: string | null;
        description: string | null;
        keywords: string | null;
        pricing: unknown;
        raw: unknown;
        captured_at: string;
        change_summary: string | null;
      },
      'owner_email' | 'app_id' | 'competitor_id' | 'country' | 'snapshot_date',
      'competitor_app_id',
      []
    >;
    cofounder_costs: Table<
      {
        id: string;
        owner_email: string;
        app_id: string | null;
        label: string;
        /**
         * Nullable, so a cost may be listed before its amount is known. A monthly total should
         * take rows where active is true, skip null amounts and keep each currency apart: 10 USD
         * and 10 EUR are not 20 of either.
         */
        monthly_amount: number | null;
        category: string | null;
        active: boolean;
        created_at: string;
        updated_at: string;
        currency: string;
      },
      'owner_email' | 'label',
      never,
      []
    >;
    /**
     * A view placed among the tables, so it is queried by name in the same way, but it cannot be
     * written. Each column is nullable or unknown, action_id included, so do not assume a usable
     * key; a change has to be made in a table, not here.
     */
    cofounder_decision_log: View<
      {
        owner_email: string | null;
        app_id: string | null;
        action_id: string | null;
        action_type: string | null;
        payload: unknown;
        status: string | null;
        proposed_at: string | null;
        reviewed_at: string | null;
        applied_at: string | null;
        outcome_summary: string | null;
        observed_outcome: string | null;
        metric_before: unknown;
        metric_after: unknown;
      }
    >;
    /**
     * The caller supplies revision, so the number has to be chosen before the insert. Two writers
     * that both read revision 4 would both try 5. The relationship entry links document_id to
     * cofounder_documents.id, and isOneToOne is false because one document can have many
     * revisions.
     */
    cofounder_document_revisions: Table<
      {
        id: string;
        document_id: string;
        owner_email: string;
        revision: number;
        content: string | null;
        author: string | null;
        created_at: string;
      },
      'document_id' | 'owner_email' | 'revision',
      never,
      [{ foreignKeyName: 'cofounder_document_revisions_document_id_fkey'; columns: ['document_id']; isOneToOne: false; referencedRelation: 'cofounder_documents'; referencedColumns: ['id'] }]
    >;
    cofounder_documents: Table<
      {
        id: string;
        owner_email: string;
        app_id: string | null;
        path: string;
        kind: string | null;
        department: string | null;
        title: string | null;
        content: string | null;
        content_size: number | null;
        content_hash: string | null;
        frontmatter: unknown;
        visibility: string | null;
        always_inject: boolean | null;
        revision: number | null;
        author: string | null;
        embedding: string | null;
        created_at: string;
        updated_at: string;
        /**
         * A row marked with a deletion time can still be in the table, so a list of current
         * documents has to ask for null here. The path of a marked document can still turn up in a
         * lookup by path that leaves this condition out.
         */
        deleted_at: string | null;
        /**
         * The database fills this column, so neither an insert nor an update can carry it. It may
         * be null, and code that copies a whole document row into a new one has to drop it first.
         */
        words: string | null;
      },
      'owner_email' | 'path',
      'words',
      []
    >;
    /**
     * Each observation belongs to an experiment by experiment_id, and one experiment can have
     * several. Owner and app are repeated here as required columns, so they have to be copied from
     * the experiment; the type does not check that they match it.
     */
    cofounder_experiment_observations: Table<
      {
        id: string;
        experiment_id: string;
        owner_email: string;
        app_id: string;
        outcome: string;
        summary: string | null;
        metric_after: unknown;
        observed_at: string;
      },
      'experiment_id' | 'owner_email' | 'app_id' | 'outcome',
      never,
      [{ foreignKeyName: 'cofounder_experiment_observations_experiment_id_fkey'; columns: ['experiment_id']; isOneToOne: false; referencedRelation: 'cofounder_experiments'; referencedColumns: ['id'] }]
    >;
    /**
     * An insert needs an owner, an app and a source_type; what the source is gets told by
     * source_id or source_external_id, both nullable. The three dates changed_at, next_check_at
     * and due_at are independent, so a query for experiments to check has to leave out rows where
     * next_check_at is null.
     */
    cofounder_experiments: Table<
      {
        id: string;
        owner_email: string;
        app_id: string;
        kind: string;
        source_type: string;
        source_id: string | null;
        source_external_id: string | null;
        title: string | null;
        hypothesis: string | null;
        change_summary: string | null;
        expected_metrics: string[] | null;
        countries: string[] | null;
        status: string;
        changed_at: string | null;
        next_check_at: string | null;
        due_at: string | null;
        baseline: unknown;
        result: unknown;
        evidence: unknown;
      },
      'owner_email' | 'app_id' | 'source_type',
      never,
      []
    >;
    /**
     * One row speaks for an owner, without an app. Its two flags are non-null booleans, which lets
     * code notice a change from false to true instead of reacting each time the condition holds;
     * write the flag when the condition ends as well, or the next change is not noticed.
     */
    cofounder_finance: Table<
      {
        owner_email: string;
        cash_on_hand: number | null;
        currency: string | null;
        runway_low_active: boolean;
        payback_degrading_active: boolean;
        updated_at: string;
      },
      'owner_email',
      never,
      []
    >;
    cofounder_goals: Table<
      {
        id: string;
        owner_email: string;
        scope: string;
        app_id: string | null;
        label: string | null;
        metric: string;
        target_value: number;
        /**
         * Nullable, although progress needs a starting point: from 100 to a target of 200, a
         * current value of 130 is 30 percent of the way. Without a baseline that share cannot be
         * worked out, and with a baseline equal to the target the division is by zero.
         */
        baseline_value: number | null;
        current_value: number | null;
        deadline: string;
        status: string;
        off_track: boolean;
        last_progress_at: string | null;
        created_at: string;
        updated_at: string;
      },
      'owner_email' | 'metric' | 'target_value' | 'deadline',
      never,
      []
    >;
    cofounder_hypotheses: Table<
      {
        id: string;
        owner_email: string;
        app_id: string;
        statement: string;
        origin_summary: string | null;
        status: string;
        confidence: number | null;
        test_strategy: string | null;
        evidence: unknown;
        metric_path: string | null;
        opened_at: string;
        /**
         * Non-null but not required, so a hypothesis can be inserted without a due date and still
         * have one when read. This differs from cofounder_goals, where the caller has to give the
         * deadline.
         */
        due_at: string;
        closed_at: string | null;
        closed_reason: string | null;
        superseded_by: string | null;
        source_signal_id: string | null;
        source_run_id: string | null;
      },
      'owner_email' | 'app_id' | 'statement',
      never,
      []
    >;
    /**
     * First and last sighting are kept apart, so a repeated problem can move last_seen while
     * first_seen keeps its start. A row can also be snoozed or resolved, each with its own
     * nullable time, so the status alone does not say whether it should be shown now.
     */
    cofounder_integration_health: Table<
      {
        owner_email: string;
        provider: string;
        issue_type: string | null;
        message: string | null;
        status: string;
        first_seen: string;
        last_seen: string;
        snoozed_until: string | null;
        resolved_at: string | null;
        updated_at: string;
      },
      'owner_email' | 'provider',
      never,
      []
    >;
    cofounder_integrations: Table<
      {
        id: string;
        owner_email: string;
        provider: string;
        enabled: boolean;
        /**
         * Typed unknown, so the compiler gives no help with its shape and nothing in the type
         * stops a plain value from being written. Code that writes it and code that reads it have
         * to agree on the format between themselves.
         */
        encrypted_credentials: unknown;
        config: unknown;
        last_error: string | null;
        last_used_at: string | null;
        auth_method: string | null;
        oauth_scope: string | null;
        oauth_token_type: string | null;
        oauth_expires_at: string | null;
        oauth_external_id: string | null;
        oauth_account_label: string | null;
        created_at: string;
        updated_at: string;
      },
      'owner_email' | 'provider',
      never,
      []
    >;
    /**
     * Status is required on insert here, whereas cofounder_goals and cofounder_commitments let it
     * be omitted. With first_rank 40 and last_rank 12 the keyword has moved up 28 places, first
     * minus last; either may be null, in which case there is no movement to report.
     */
    cofounder_keyword_opportunities: Table<
      {
        id: string;
        owner_email: string;
        app_id: string;
        platform: string;
        keyword: string;
        status: string;
        source: string | null;
        first_rank: number | null;
        last_rank: number | null;
        competitor_rank: number | null;
        volume_score: number | null;
        difficulty: number | null;
        opportunity_score: number | null;
        first_seen_at: string;
        last_checked_at: string | null;
      },
      'owner_email' | 'app_id' | 'platform' | 'keyword' | 'status',
      never,
      []
    >;
    /**
     * The place to change is given by target_type and up to three nullable columns: target_field,
     * target_path and target_section. The type does not say which of them goes with which
     * target_type, so check that the needed one is present before applying a patch. Comparing
     * current_value with the live value shows whether the text has moved on since.
     */
    cofounder_knowledge_patches: Table<
      {
        id: string;
        owner_email: string;
        app_id: string | null;
        target_type: string;
        target_field: string | null;
        target_path: string | null;
        target_section: string | null;
        current_value: string | null;
        proposed_value: string;
        operation: string;
        rationale: string;
        origin: string | null;
        run_id: string | null;
        status: string;
        confidence: number | null;
        evidence: unknown;
        surfaced_at: string | null;
        reviewed_at: string | null;
        created_at: string;
        updated_at: string;
      },
      'owner_email' | 'target_type' | 'proposed_value' | 'rationale',
      never,
      []
    >;
    cofounder_knowledge_sources: Table<
      {
        id: string;
        owner_email: string;
        app_id: string | null;
        kind: string;
        title: string | null;
        url: string | null;
        raw_content: string | null;
        /**
         * Required, so the caller computes the hash before the insert. Use the same method for
         * each source, or equal content will look different. In cofounder_documents the column of
         * the same name may be null, so a comparison between the two has to allow for that.
         */
        content_hash: string;
        summary: string | null;
        status: string;
        facts_extracted: number | null;
        audit: unknown;
        audited_at: string | null;
        review_due_at: string | null;
        review_due_reason: string | null;
        error: string | null;
        created_at: string;
        updated_at: string;
      },
      'owner_email' | 'kind' | 'content_hash',
      never,
      []
    >;
    cofounder_knowledge_sync_sources: Table<
      {
        id: string;
        owner_email: string;
        app_id: string | null;
        kind: string;
        external_id: string;
        title: string | null;
        enabled: boolean;
        /**
         * Null when no hash has been stored yet, and null differs from a computed hash, so a
         * simple inequality test treats a first sync as changed content. Store the new hash after
         * the content has been taken in; doing it before would hide a failed import from the next
         * comparison.
         */
        last_content_hash: string | null;
        last_source_id: string | null;
        last_synced_at: string | null;
        last_error: string | null;
        created_at: string;
        updated_at: string;
      },
      'owner_email' | 'kind' | 'external_id',
      never,
      []
    >;
    /**
     * The id is required and supplied by the caller, not generated. The flags are nullable, and
     * more than one row may carry is_default_research as far as the type goes, so code that looks
     * for the default should cope with none or several.
     */
    cofounder_llm_models: Table<
      {
        id: string;
        provider_id: string;
        label: string | null;
        supports_tools: boolean | null;
        supports_thinking: boolean | null;
        is_default_research: boolean | null;
        is_default_synthesis: boolean | null;
        enabled: boolean | null;
        sort_order: number | null;
      },
      'id' | 'provider_id',
      never,
      []
    >;
    /**
     * A profile names a provider and two models, one for research and one for synthesis, and all
     * three ids are required. No relationship is listed, so the types do not link them to the
     * model table: look the models up by id and handle a result of none.
     */
    cofounder_llm_profiles: Table<
      {
        id: string;
        label: string | null;
        description: string | null;
        provider_id: string;
        research_model_id: string;
        synthesis_model_id: string;
        requires_byok: boolean | null;
        is_default: boolean | null;
        enabled: boolean | null;
        sort_order: number | null;
      },
      'id' | 'provider_id' | 'research_model_id' | 'synthesis_model_id',
      never,
      []
    >;
    cofounder_llm_providers: Table<
      {
        id: string;
        label: string | null;
        docs_url: string | null;
        enabled: boolean | null;
        sort_order: number | null;
      },
      'id',
      never,
      []
    >;
    cofounder_memory_episodes: Table<
      {
        id: string;
        owner_email: string;
        app_id: string;
        action_id: string | null;
        summary: string;
        metric_before: unknown;
        metric_after: unknown;
        observed_outcome: string | null;
        outcome_observed_at: string | null;
        follow_up_run_id: string | null;
        import_batch_id: string | null;
        embedding: string | null;
        /**
         * A non-null flag that an insert may omit, kept apart from embedding, which may be null.
         * Do not take one for the other: a row can be marked as indexed or not whatever the
         * embedding holds, as far as the type goes.
         */
        is_indexed: boolean;
        created_at: string;
        words: string | null;
      },
      'owner_email' | 'app_id' | 'summary',
      'words',
      []
    >;
    cofounder_memory_facts: Table<
      {
        id: string;
        owner_email: string;
        app_id: string | null;
        key: string;
        value: string;
        /**
         * One column leaves room for one earlier value. If a fact goes from A to B and then to C,
         * and this is set at each change, it holds B and A is gone. Set it in the same update as
         * value, so that a reader does not see the new value beside an outdated predecessor.
         */
        previous_value: string | null;
        source: string;
        status: string;
        kind: string;
        confidence: number | null;
        importance: number | null;
        import_batch_id: string | null;
        reflection_id: string | null;
        expires_at: string | null;
        last_validated_at: string | null;
        before_import: unknown;
        embedding: string | null;
        is_suggestion: boolean;
        is_indexed: boolean;
        created_at: string;
        updated_at: string;
        words: string | null;
      },
      'owner_email' | 'key' | 'value',
      'words',
      []
    >;
    /**
     * Both ends are a type and an id, and all four are required together with the relation. An id
     * alone does not say which table it belongs to, and a foreign key could not point at several
     * tables, so removing a row elsewhere can leave a link behind that has to be expected when
     * reading.
     */
    cofounder_memory_links: Table<
      {
        id: string;
        owner_email: string;
        source_type: string;
        source_id: string;
        target_type: string;
        target_id: string;
        relation: string;
        weight: number | null;
        notes: string | null;
        created_at: string;
      },
      'owner_email' | 'source_type' | 'source_id' | 'target_type' | 'target_id' | 'relation',
      never,
      []
    >;
    cofounder_memory_reflections: Table<
      {
        id: string;
        owner_email: string;
        app_id: string | null;
        status: string;
        episodes_read: number | null;
        facts_created: number | null;
        facts_promoted: number | null;
        notes: string | null;
        error: string | null;
        created_at: string;
      },
      'owner_email',
      never,
      []
    >;
    /**
     * A snapshot is given by owner, app, country and day, all required. The nullable fingerprint
     * can stand in for comparing the text columns one by one, provided both rows have it; if
     * either is null, compare the texts themselves.
     */
    cofounder_metadata_snapshots: Table<
      {
        owner_email: string;
        app_id: string;
        country: string;
        snapshot_date: string;
        app_version: string | null;
        title: string | null;
        subtitle: string | null;
        description: string | null;
        keywords: string | null;
        promotional_text: string | null;
        whats_new: string | null;
        fingerprint: string | null;
        captured_at: string;
        change_summary: string | null;
        snapshot: unknown;
      },
      'owner_email' | 'app_id' | 'country' | 'snapshot_date',
      never,
      []
    >;
    cofounder_missions: Table<
      {
        id: string;
        owner_email: string;
        app_id: string;
        agent_id: string | null;
        kind: string;
        title: string | null;
        objective: string | null;
        status: string;
        source: string | null;
        params: unknown;
        steps: unknown;
        /**
         * Null and 0 mean different things to a reader: 0 is a valid index, the first element of
         * an array. A truthiness test would treat both alike, so test for null explicitly. The
         * steps column is unknown and has to be checked as an array before it is indexed.
         */
        current_step_index: number | null;
        result_summary: string | null;
        last_error: string | null;
        fingerprint: string;
        approved_at: string | null;
        approved_by: string | null;
        trigger_run_id: string | null;
        started_at: string | null;
        completed_at: string | null;
        created_at: string;
        updated_at: string;
      },
      'owner_email' | 'app_id' | 'kind' | 'fingerprint',
      never,
      []
    >;
    cofounder_oauth_states: Table<
      {
        state: string;
        owner_email: string;
        provider: string;
        code_verifier: string | null;
        redirect_uri: string | null;
        return_to: string | null;
        metadata: unknown;
        /**
         * Required here, while the oauth state tables for Meta, RevenueCat and TikTok allow null.
         * Code shared between them has to decide what a null expiry means, and comparing it as a
         * date without that decision would turn null into the year 1970.
         */
        expires_at: string;
      },
      'state' | 'owner_email' | 'provider' | 'expires_at',
      never,
      []
    >;
    /**
     * The owner is the one required column, so a row may be created with nothing chosen yet, and
     * nearly each setting then has to be read with a fallback. There are two schedules,
     * schedule_crons and portfolio_schedule_crons, with their own enabled columns; changing one
     * leaves the other untouched.
     */
    cofounder_preferences: Table<
      {
        id: string;
        owner_email: string;
        enabled: boolean | null;
        timezone: string | null;
        schedule_crons: string[] | null;
        agent_mode: string | null;
        persona_preset: string | null;
        persona_prompt: string | null;
        enabled_integrations: string[] | null;
        auto_approve_types: string[] | null;
        autopilot_level: number | null;
        specialist_agents: unknown;
        analysis_depth: string | null;
        briefing_language: string | null;
        personality_profile: string | null;
        briefing_length: string | null;
        briefing_exclude_topics: string[] | null;
        public_diary_enabled: boolean | null;
        public_diary_slug: string | null;
        proactive_mode: string | null;
        min_signal_severity: string | null;
        alerts_enabled: boolean | null;
        alerts_min_severity: string | null;
        /**
         * Use a null check for the fallback, not a truthiness test. With a stored 0 and a default
         * of 5, the operator ?? keeps 0 while || gives 5 and would send alerts the owner had
         * limited to none. The same care applies to alerts_quiet_start and alerts_quiet_end.
         */
        alerts_max_per_day: number | null;
        alerts_quiet_start: number | null;
        alerts_quiet_end: number | null;
        llm_provider: string | null;
        llm_api_key_encrypted: string | null;
        llm_profile: string | null;
        research_model: string | null;
        synthesis_model: string | null;
        portfolio_schedule_crons: string[] | null;
        portfolio_enabled: boolean | null;
        runway_floor_months: number | null;
        payback_ceiling_months: number | null;
        policy_rules: unknown;
        created_at: string;
        updated_at: string;
      },
      'owner_email',
      never,
      []
    >;
    /**
     * Both diary_slug and owner_email are required, and is_public is a non-null boolean an insert
     * may omit. State it explicitly when writing, and filter on it when reading entries for
     * display, because the presence of a row does not say that it is public.
     */
    cofounder_public_diary: Table<
      {
        id: string;
        diary_slug: string;
        owner_email: string;
        app_id: string | null;
        app_name: string | null;
        report_id: string | null;
        headline: string | null;
        briefing: string | null;
        metrics_summary: unknown;
        is_public: boolean;
        published_at: string;
      },
      'diary_slug' | 'owner_email',
      never,
      []
    >;
    cofounder_rca_reports: Table<
      {
        id: string;
        owner_email: string;
        app_id: string;
        metric_path: string;
        time_range_hash: string;
        time_range_from: string | null;
        time_range_to: string | null;
        user_question: string | null;
        signal_id: string | null;
        report: unknown;
        llm_tokens: number | null;
        cost_usd: number | null;
        duration_ms: number | null;
        created_at: string;
        /**
         * Non-null but left to the database if an insert omits it. A stored report can be reused
         * when owner, app, metric_path and time_range_hash match and this time lies ahead; a null
         * time_range_from does not prevent that, since the hash is what the insert has to bring.
         */
        cache_until: string;
      },
      'owner_email' | 'app_id' | 'metric_path' | 'time_range_hash' | 'report',
      never,
      []
    >;
    cofounder_recommendation_feedback: Table<
      {
        owner_email: string;
        app_id: string;
        recommendation_key: string;
        action_type: string | null;
        title: string | null;
        feedback: string | null;
        /**
         * One of four non-null counters, kept beside the latest feedback value. The counters keep
         * the past that feedback and title overwrite. Adding one by reading and writing back can
         * lose a count when two updates overlap, for both start from the same number.
         */
        ignore_count: number;
        reject_count: number;
        approve_count: number;
        applied_count: number;
        last_feedback_at: string | null;
        last_positive_at: string | null;
        impact_snapshot: unknown;
        status: string;
      },
      'owner_email' | 'app_id' | 'recommendation_key',
      never,
      []
    >;
    /**
     * A release is named by repository owner, repository and tag, together with the app. The tag
     * alone is not enough, because two repositories can both have a tag v1.0. Drafts and metrics
     * are nullable or unknown, so a release can be stored first and worked on later.
     */
    cofounder_release_intelligence: Table<
      {
        id: string;
        owner_email: string;
        app_id: string;
        github_owner: string;
        github_repo: string;
        tag_name: string;
        release_name: string | null;
        release_url: string | null;
        target_commitish: string | null;
        published_at: string | null;
        body: string | null;
        window_days: number | null;
        metrics: unknown;
        review_signals: unknown;
        correlation_summary: string | null;
        release_notes_draft: string | null;
        whats_new_draft: string | null;
      },
      'owner_email' | 'app_id' | 'github_owner' | 'github_repo' | 'tag_name',
      never,
      []
    >;
    cofounder_reports: Table<
      {
        id: string;
        owner_email: string;
        app_id: string | null;
        cadence: string | null;
        report: unknown;
        /**
         * The database alone writes this and headline, so an insert hands over the report and
         * leaves both out. They can be used to filter or list reports without narrowing the
         * unknown report column, and each may be null, so a list needs a text to show instead.
         */
        country: string | null;
        headline: string | null;
        period_from: string | null;
        period_to: string | null;
        created_at: string;
      },
      'owner_email' | 'report',
      'country' | 'headline',
      []
    >;
    cofounder_routine_runs: Table<
      {
        id: string;
        routine_id: string;
        owner_email: string;
        app_id: string | null;
        /**
         * The time a run was meant for, required, as opposed to the nullable started_at. A run
         * planned for 09:00 that starts at 09:04 is four minutes late; recording the planned time
         * also lets code see whether that slot already has a run before adding another.
         */
        scheduled_for: string;
        trigger_source: string | null;
        status: string;
        output: string | null;
        channels: string[] | null;
        thread_id: string | null;
        proposed_action_ids: string[] | null;
        error: string | null;
        cost_usd: number | null;
        started_at: string | null;
        completed_at: string | null;
        created_at: string;
      },
      'routine_id' | 'owner_email' | 'scheduled_for',
      never,
      []
    >;
    cofounder_routines: Table<
      {
        id: string;
        owner_email: string;
        app_id: string | null;
        title: string;
        instruction: string;
        template_key: string | null;
        /**
         * Required, while schedule_cron and run_at are both nullable, so the type lets a row say
         * one kind and fill the column of another. Check that the column needed by the kind is
         * present before working out next_run_at.
         */
        schedule_kind: string;
        schedule_cron: string | null;
        run_at: string | null;
        timezone: string | null;
        notify: string | null;
        status: string;
        created_by: string | null;
        created_via: string | null;
        next_run_at: string | null;
        last_run_at: string | null;
        last_status: string | null;
        last_summary: string | null;
        run_count: number | null;
        /**
         * Nullable, so an increment needs a starting value of 0 for null. A successful run has to
         * set it back to 0; otherwise two failures, a success and one more failure would read as
         * three in a row.
         */
        consecutive_failures: number | null;
        last_error: string | null;
        metadata: unknown;
        created_at: string;
        updated_at: string;
      },
      'owner_email' | 'title' | 'instruction' | 'schedule_kind',
      never,
      []
    >;
    cofounder_run_events: Table<
      {
        id: string;
        run_id: string;
        owner_email: string;
        /**
         * Supplied by the caller and gives the order of events within a run. Timestamps may be
         * equal for events written close together, so sort by this number instead of created_at.
         * Nesting is separate: parent_id, when present, names the enclosing event.
         */
        seq: number;
        event_type: string;
        status: string;
        name: string | null;
        duration_ms: number | null;
        metadata: unknown;
        input: unknown;
        output: unknown;
        error: string | null;
        parent_id: string | null;
        created_at: string;
      },
      'run_id' | 'owner_email' | 'seq' | 'event_type' | 'status',
      never,
      []
    >;
    /**
     * An insert needs the owner and a status, so a run is visible before it has a result.
     * Completion, error, result and report are separate columns; a null error does not prove
     * success while completed_at is null too. The non-null internal flag lets a list leave out
     * runs not meant for it.
     */
    cofounder_runs: Table<
      {
        id: string;
        owner_email: string;
        app_id: string | null;
        status: string;
        trigger_source: string | null;
        cadence: string | null;
        country: string | null;
        internal: boolean;
        task_run_id: string | null;
        started_at: string;
        completed_at: string | null;
        error: string | null;
        metrics: unknown;
        result: unknown;
        report: unknown;
        slack_thread_ts: string | null;
      },
      'owner_email' | 'status',
      never,
      []
    >;
    cofounder_signals: Table<
      {
        id: string;
        owner_email: string;
        app_id: string;
        kind: string;
        /**
         * The one column in this type narrowed to fixed words, so a value from
         * cofounder_alerts.severity or min_signal_severity, both plain strings, has to be checked
         * before it is stored here. Sorted as text, 'critical' comes before 'high' and 'low'
         * before 'medium', but 'info' lands between 'high' and 'low', so a threshold needs an
         * explicit ranking.
         */
        severity: 'info' | 'low' | 'medium' | 'high' | 'critical';
        fingerprint: string;
        metric_path: string | null;
        magnitude: number | null;
        summary: string | null;
        payload: unknown;
        status: string;
        triggered_run_id: string | null;
        resolved_at: string | null;
        resolution_note: string | null;
        created_at: string;
        /**
         * Non-null even though an insert may omit it, so each signal read has an end. A list of
         * current signals has to test this time as well as status and resolved_at, because passing
         * the expiry does not by itself change the row.
         */
        expires_at: string;
        alerted_at: string | null;
        alert_id: string | null;
      },
      'owner_email' | 'app_id' | 'kind' | 'severity' | 'fingerprint',
      never,
      []
    >;
    cofounder_slack_threads: Table<
      {
        owner_email: string;
        channel_id: string;
        last_seen_at: string;
      },
      'owner_email' | 'channel_id',
      never,
      []
    >;
    /**
     * The token and the secret are both supplied by the caller on insert, not made by the
     * database. No id is typed, so a row is found by its token or its owner. Where default_app_id
     * is null, an event that names no app has nothing to fall back on.
     */
    cofounder_webhook_endpoints: Table<
      {
        owner_email: string;
        token: string;
        secret: string;
        enabled: boolean;
        default_app_id: string | null;
        last_event_at: string | null;
      },
      'owner_email' | 'token' | 'secret',
      never,
      []
    >;
    /**
     * The workflow is named by workflow_id with no relationship entry, so the run and its workflow
     * are read in two queries. Owner and app are repeated on the run, which keeps them readable
     * without the workflow row; logs and output are unknown and need narrowing.
     */
    cofounder_workflow_runs: Table<
      {
        id: string;
        workflow_id: string;
        owner_email: string;
        app_id: string | null;
        trigger_source: string | null;
        signal_ids: string[] | null;
        status: string;
        logs: unknown;
        output: unknown;
        error: string | null;
        trigger_run_id: string | null;
        started_at: string;
        completed_at: string | null;
      },
      'workflow_id' | 'owner_email',
      never,
      []
    >;
    /**
     * The graph is unknown and not required, so a workflow can be saved with a name alone.
     * Validate it before running, since the type says nothing of its shape. Besides the schedule,
     * trigger_signal_kinds can name signal kinds, and as plain strings these do not follow a
     * renamed kind.
     */
    cofounder_workflows: Table<
      {
        id: string;
        owner_email: string;
        app_id: string | null;
        name: string;
        status: string;
        graph: unknown;
        schedule_crons: string[] | null;
        timezone: string | null;
        trigger_signal_kinds: string[] | null;
        propose_mission_on_success: boolean | null;
        emit_signal_on_complete: boolean | null;
        last_run_at: string | null;
        next_run_at: string | null;
        last_error: string | null;
        created_at: string;
        updated_at: string;
      },
      'owner_email' | 'name',
      never,
      []
    >;
    /**
     * Similar to app_timeline_events, but fingerprint is required and detected_at non-null. A
     * fingerprint built from the same parts each time lets a repeated detection be recognised;
     * including the detection time in it would make each one look new. The relationship entry ties
     * events to user_app_competitors.
     */
    competitor_timeline_events: Table<
      {
        id: string;
        user_id: string;
        user_app_id: string;
        user_app_competitor_id: string;
        competitor_app_id: number | null;
        country: string;
        kind: string;
        field: string | null;
        significance: string | null;
        display: string | null;
        occurred_at: string;
        detected_at: string;
        ends_at: string | null;
        title: string | null;
        summary: string | null;
        body: string | null;
        before_value: string | null;
        after_value: string | null;
        snapshot_before_id: string | null;
        snapshot_after_id: string | null;
        source: string | null;
        fingerprint: string;
        payload: unknown;
      },
      'user_id' | 'user_app_id' | 'user_app_competitor_id' | 'country' | 'kind' | 'occurred_at' | 'fingerprint',
      never,
      [{ foreignKeyName: 'competitor_timeline_events_user_app_competitor_id_fkey'; columns: ['user_app_competitor_id']; isOneToOne: false; referencedRelation: 'user_app_competitors'; referencedColumns: ['id'] }]
    >;
    competitor_track_snapshots: Table<
      {
        id: string;
        user_id: string;
        user_app_id: string;
        user_app_competitor_id: string;
        competitor_app_id: number | null;
        country: string;
        device: string | null;
        captured_at: string;
        /**
         * The day is required while the exact captured_at may be omitted, so the caller decides
         * which day a snapshot counts for. Near midnight the two can disagree with the time zone:
         * 23:30 in one zone is already the next day in another, so derive the day in the same zone
         * throughout.
         */
        capture_date: string;
        title: string | null;
        subtitle: string | null;
        description: string | null;
        keywords: string | null;
        promotional_text: string | null;
        version: string | null;
        rating: number | null;
        review_count: number | null;
        price_cents: number | null;
        currency: string | null;
        icon_url: string | null;
        developer: string | null;
        fingerprint: string | null;
        raw: unknown;
        apple_ads: unknown;
      },
      'user_id' | 'user_app_id' | 'user_app_competitor_id' | 'country' | 'capture_date',
      never,
      [{ foreignKeyName: 'competitor_track_snapshots_user_app_competitor_id_fkey'; columns: ['user_app_competitor_id']; isOneToOne: false; referencedRelation: 'user_app_competitors'; referencedColumns: ['id'] }]
    >;
    /**
     * One competitor can have a state for each country, as both columns are required. Tracking
     * state is held apart from the snapshots, so a failed attempt can set last_error and
     * next_track_at without adding an empty snapshot. A null next_track_at needs its own rule when
     * picking rows that are due.
     */
    competitor_track_state: Table<
      {
        user_app_competitor_id: string;
        country: string;
        interval_days: number | null;
        next_track_at: string | null;
        last_tracked_at: string | null;
        last_error: string | null;
        version_history_backfilled: boolean | null;
        updated_at: string;
      },
      'user_app_competitor_id' | 'country',
      never,
      [{ foreignKeyName: 'competitor_track_state_user_app_competitor_id_fkey'; columns: ['user_app_competitor_id']; isOneToOne: false; referencedRelation: 'user_app_competitors'; referencedColumns: ['id'] }]
    >;
    /**
     * A token can be kept after it stops working, with the time and reason beside it. Code that
     * sends has to leave out rows where last_invalidated_at is set, and registering the same token
     * again has to clear both columns or it stays excluded.
     */
    device_push_tokens: Table<
      {
        owner_email: string;
        expo_push_token: string;
        last_invalidated_at: string | null;
        invalidation_reason: string | null;
      },
      'owner_email' | 'expo_push_token',
      never,
      []
    >;
    google_play_app_index: Table<
      {
        owner_email: string;
        package_name: string;
        display_name: string | null;
        raw_json: unknown;
        last_seen_at: string | null;
        updated_at: string;
      },
      'owner_email' | 'package_name',
      never,
      []
    >;
    google_play_country_metrics: Table<
      {
        owner_email: string;
        package_name: string;
        metric_date: string;
        /**
         * Non-null but not required, in contrast to asc_country_metrics, where the compiler
         * demands it. Name it in each insert so that the figures do not end up under whatever the
         * database fills in.
         */
        country: string;
        device_acquisitions: number | null;
        installs: number | null;
        store_listing_acquisitions: number | null;
        store_listing_visitors: number | null;
        ratings_count: number | null;
        average_rating: number | null;
        source_object: string | null;
        raw_json: unknown;
      },
      'owner_email' | 'package_name' | 'metric_date',
      never,
      []
    >;
    /**
     * Reviews, vitals, sales and analytics each have a status, an error, an attempt time and a
     * success time, so they can fail and recover independently. Analytics also has
     * last_synced_analytics_date, a day beside the time of the sync: a sync run on the 10th may
     * cover data up to the 8th.
     */
    google_play_credentials: Table<
      {
        id: string;
        owner_email: string;
        service_account_email: string | null;
        project_id: string | null;
        client_id: string | null;
        private_key_secret_id: string | null;
        default_package_name: string | null;
        reports_bucket: string | null;
        last_verified_at: string | null;
        last_error: string | null;
        sync_status: string | null;
        reviews_sync_status: string | null;
        reviews_sync_error: string | null;
        last_reviews_sync_attempt_at: string | null;
        last_synced_reviews_at: string | null;
        vitals_sync_status: string | null;
        vitals_sync_error: string | null;
        last_vitals_sync_attempt_at: string | null;
        last_synced_vitals_at: string | null;
        sales_sync_status: string | null;
        sales_sync_error: string | null;
        last_sales_sync_attempt_at: string | null;
        last_synced_sales_at: string | null;
        analytics_sync_status: string | null;
        analytics_sync_error: string | null;
        last_analytics_sync_attempt_at: string | null;
        last_synced_analytics_at: string | null;
        last_synced_analytics_date: string | null;
        updated_at: string;
      },
      'owner_email',
      never,
      []
    >;
    /**
     * Counts of events and counts of a standing base share this row. Daily installs may be summed
     * over a week, but install_base and current_device_installs describe one day, so use the last
     * day of a range for those. A null stands for no figure and should not be averaged in as zero.
     */
    google_play_daily_metrics: Table<
      {
        owner_email: string;
        package_name: string;
        metric_date: string;
        app_name: string | null;
        device_acquisitions: number | null;
        user_acquisitions: number | null;
        installs: number | null;
        install_base: number | null;
        current_device_installs: number | null;
        current_user_installs: number | null;
        daily_device_installs: number | null;
        daily_user_installs: number | null;
        daily_device_uninstalls: number | null;
        daily_user_uninstalls: number | null;
        first_opens: number | null;
        mau: number | null;
        crashes: number | null;
        anrs: number | null;
        crash_rate: number | null;
        anr_rate: number | null;
        ratings_count: number | null;
        /**
         * Weight by ratings_count when combining rows. Ten ratings at 4.0 and thirty at 5.0 make
         * 4.75, while the plain mean of the two rows is 4.5. A row without a count cannot be
         * weighted and has to be left out.
         */
        average_rating: number | null;
        estimated_revenue: number | null;
        subscription_revenue: number | null;
        sales_orders: number | null;
        source_object: string | null;
        raw_json: unknown;
      },
      'owner_email' | 'package_name' | 'metric_date',
      never,
      []
    >;
    google_play_report_imports: Table<
      {
        owner_email: string;
        bucket: string;
        object_name: string;
        /**
         * Non-null but not required, so an insert without it compiles. The same object name can
         * come back with new content, and the generation tells the two apart; pass it so that a
         * replaced file is not mistaken for one already imported.
         */
        object_generation: string;
        report_type: string | null;
        status: string;
        daily_rows: number | null;
        country_rows: number | null;
        breakdown_rows: number | null;
        package_names: string[] | null;
        date_from: string | null;
        date_to: string | null;
        error: string | null;
        imported_at: string;
      },
      'owner_email' | 'bucket' | 'object_name',
      never,
      []
    >;
    /**
     * A review is addressed by owner, package and review_id, all brought by the caller. There is a
     * time of last change for the review and one for the developer's reply; comparing them shows
     * whether the review was edited after the answer. The version is held both as a name and as a
     * number.
     */
    google_play_reviews: Table<
      {
        owner_email: string;
        package_name: string;
        review_id: string;
        author_name: string | null;
        reviewer_language: string | null;
        star_rating: number | null;
        review_title: string | null;
        review_text: string | null;
        review_last_modified_at: string | null;
        app_version_name: string | null;
        app_version_code: number | null;
        device: string | null;
        developer_reply_text: string | null;
        developer_reply_last_modified_at: string | null;
        source_object: string | null;
        raw_json: unknown;
      },
      'owner_email' | 'package_name' | 'review_id',
      never,
      []
    >;
    google_play_store_performance_breakdowns: Table<
      {
        owner_email: string;
        package_name: string;
        metric_date: string;
        /**
         * Says which split a row belongs to. If 100 visitors are stored once by country and once
         * by traffic source, adding all rows gives 200, so filter on this column before summing.
         * It and the five dimension columns after it may be omitted on insert, so the compiler
         * does not insist on them.
         */
        breakdown: string;
        country: string;
        traffic_source: string;
        search_term: string;
        utm_source: string;
        utm_campaign: string;
        store_listing_acquisitions: number | null;
        store_listing_visitors: number | null;
        store_listing_conversion_rate: number | null;
      },
      'owner_email' | 'package_name' | 'metric_date',
      never,
      []
    >;
    /**
     * Holds the figure for the day without dimensions, which makes it the place to read a total
     * instead of adding up the breakdown rows. The conversion rate should be recomputed from
     * acquisitions and visitors over a range: 5 of 10 and 10 of 100 give 15 of 110, about 13.6
     * percent, not 30.
     */
    google_play_store_performance_daily: Table<
      {
        owner_email: string;
        package_name: string;
        metric_date: string;
        store_listing_acquisitions: number | null;
        store_listing_visitors: number | null;
        store_listing_conversion_rate: number | null;
      },
      'owner_email' | 'package_name' | 'metric_date',
      never,
      []
    >;
    google_play_vitals_daily: Table<
      {
        owner_email: string;
        package_name: string;
        metric_date: string;
        crash_rate: number | null;
        user_perceived_crash_rate: number | null;
        anr_rate: number | null;
        user_perceived_anr_rate: number | null;
        distinct_users: number | null;
        raw_json: unknown;
      },
      'owner_email' | 'package_name' | 'metric_date',
      never,
      []
    >;
    /**
     * Entries carry a project, an amount and a time, so spending over a day is the sum of that
     * day's rows. The id comes from the database alone and cannot be sent. Because spent_micros
     * may be omitted, an entry without an amount compiles; give it explicitly.
     */
    growth_llm_budget_ledger: Table<
      {
        id: number;
        project_id: string;
        spent_micros: number;
        created_at: string;
      },
      'project_id',
      'id',
      []
    >;
    /**
     * A post is named by channel and post_external_id together with its project, so the same post
     * may be stored for two projects. Scores and drafts are nullable, which lets a post be saved
     * before it has been judged; null is not a low score and should not fail a minimum silently.
     */
    growth_opportunities: Table<
      {
        id: string;
        project_id: string;
        owner_email: string;
        channel: string;
        post_external_id: string;
        post_url: string | null;
        post_title: string | null;
        post_body: string | null;
        post_author: string | null;
        post_created_at: string | null;
        post_score: number | null;
        post_comments_count: number | null;
        channel_grouping: string | null;
        channel_data: unknown;
        intent_score: number | null;
        problem_fit_score: number | null;
        buying_signal_score: number | null;
        reply_appropriateness_score: number | null;
        buyer_stage: string | null;
        urgency: string | null;
        off_topic_flags: string[] | null;
        reasoning: string | null;
        reply_draft: string | null;
        reply_lint_issues: unknown;
        reply_has_warnings: boolean | null;
        product_mentioned: boolean | null;
        disclosure_included: boolean | null;
        status: string;
        reviewed_at: string | null;
        reviewed_by: string | null;
        reply_posted_url: string | null;
        external_action_id: string | null;
        ai_citations_count: number;
        last_cited_at: string | null;
        llm_cost_micros: number | null;
        created_at: string;
        updated_at: string;
      },
      'project_id' | 'owner_email' | 'channel' | 'post_external_id',
      never,
      []
    >;
    growth_projects: Table<
      {
        id: string;
        owner_email: string;
        app_id: string | null;
        channel: string;
        name: string;
        product_description: string | null;
        target_audience: string | null;
        anti_persona: string | null;
        min_intent_score: number | null;
        scan_interval_min: number | null;
        analysis_depth: string | null;
        /**
         * In cents, while growth_llm_budget_ledger counts in micros, so convert before comparing.
         * One cent is 10,000 micros: a budget of 50 cents is used up at 500,000 micros. Compared
         * without conversion, spending of 500 micros would already seem to exceed it.
         */
        daily_llm_budget_cents: number | null;
        allow_product_mention_global: boolean | null;
        enabled: boolean;
        last_scanned_at: string | null;
        last_manual_scan_at: string | null;
        last_bootstrap_at: string | null;
        channel_config: unknown;
        created_at: string;
        updated_at: string;
      },
      'owner_email' | 'name',
      never,
      []
    >;
    /**
     * The compiler asks for the opportunity, owner and channel but not for reply_text or
     * posted_via, both non-null on read. Pass them in the insert so that the log holds what was
     * posted. The url and external_comment_id are nullable, so a reply may be logged without a
     * link to it.
     */
    growth_reply_log: Table<
      {
        id: string;
        opportunity_id: string;
        owner_email: string;
        channel: string;
        reply_text: string;
        reply_url: string | null;
        external_comment_id: string | null;
        posted_via: string;
        created_at: string;
      },
      'opportunity_id' | 'owner_email' | 'channel',
      never,
      []
    >;
    /**
     * What is posted depends on kind, and the type does not enforce which columns go with it:
     * title, link_url and parent_thing_id are all nullable. Check them before the scheduled time,
     * because a row that lacks one still compiles and is stored.
     */
    growth_scheduled_posts: Table<
      {
        id: string;
        owner_email: string;
        project_id: string | null;
        opportunity_id: string | null;
        kind: string;
        post_type: string | null;
        subreddit: string;
        title: string | null;
        body: string;
        link_url: string | null;
        media_urls: unknown;
        parent_thing_id: string | null;
        scheduled_for: string;
        status: string;
        posted_url: string | null;
        external_id: string | null;
        last_error: string | null;
        created_at: string;
        updated_at: string;
      },
      'owner_email' | 'kind' | 'subreddit' | 'body' | 'scheduled_for',
      never,
      []
    >;
    growth_tracked_citations: Table<
      {
        reply_url: string;
        opportunity_id: string;
        owner_email: string;
        app_id: string | null;
        created_at: string;
      },
      'reply_url' | 'opportunity_id' | 'owner_email',
      never,
      []
    >;
    /**
     * A digest is required for each user, target and day, so an import can compare the new digest
     * with the stored one and skip a day that has not changed. Write it after the day's data is in
     * place; written first, it would make a failed import look finished.
     */
    imported_days: Table<
      {
        user_id: string;
        target: string;
        day: string;
        stamp: string | null;
        digest: string;
      },
      'user_id' | 'target' | 'day' | 'digest',
      never,
      []
    >;
    /**
     * Health is kept for each stream of a provider, so one stream can fail while another goes on.
     * On failure, next_retry_at and consecutive_failures belong together; on success, the counter
     * has to return to 0 and first_failed_at to null, or the next failure is counted as part of
     * the old one.
     */
    integration_sync_health: Table<
      {
        owner_email: string;
        provider: string;
        stream: string;
        status: string;
        error_class: string | null;
        last_error: string | null;
        notified_error_key: string | null;
        first_failed_at: string | null;
        next_retry_at: string | null;
        consecutive_failures: number;
        last_attempt_at: string | null;
        last_success_at: string | null;
        /**
         * A non-null flag with its own request time, separate from the failure columns. It should
         * be cleared once the full sync has succeeded and not when it starts, so that an
         * interrupted one is asked for again.
         */
        needs_full_resync: boolean;
        resync_requested_at: string | null;
        caught_up_through: string | null;
        probe_cache: unknown;
        probe_cache_expires_at: string | null;
        updated_at: string;
      },
      'owner_email' | 'provider' | 'stream',
      never,
      []
    >;
    keyword_brainstorm_runs: Table<
      {
        id: string;
        app_id: string;
        country: string;
        trigger_reason: string;
        theme_hint: string | null;
        metadata_fingerprint: string | null;
        started_at: string;
      },
      'app_id' | 'country' | 'trigger_reason',
      never,
      []
    >;
    /**
     * A job is named by app, country and device and has no id of its own. Status may be omitted on
     * insert, and completed_at can still hold the time of an earlier run when a job is triggered
     * again, so compare it with triggered_at before calling the job done.
     */
    keyword_discovery_jobs: Table<
      {
        app_id: string;
        country: string;
        device: string;
        status: string;
        task_run_id: string | null;
        triggered_at: string | null;
        completed_at: string | null;
      },
      'app_id' | 'country' | 'device',
      never,
      []
    >;
    /**
     * The caller chooses the id, which means it is known before the row exists and can be handed
     * to the work that will update it. The locales and publish columns may be null, so the worker
     * needs a rule for both.
     */
    localization_jobs: Table<
      {
        id: string;
        owner_email: string;
        app_apple_id: string;
        user_app_id: string | null;
        source_locale: string | null;
        locales: string[] | null;
        publish: boolean | null;
        status: string;
        results: unknown;
        error: string | null;
        created_at: string;
        updated_at: string;
      },
      'id' | 'owner_email' | 'app_apple_id',
      never,
      []
    >;
    media_jobs: Table<
      {
        id: string;
      },
      never,
      never,
      []
    >;
    /**
     * The status is a number here, unlike the text status in many other tables, including
     * tiktok_ads_advertisers. Code shared between the two ad platforms has to map them separately.
     * Whether an account is in use is told by selected, a non-null boolean that a refresh of the
     * list should leave as it was.
     */
    meta_ads_ad_accounts: Table<
      {
        owner_email: string;
        ad_account_id: string;
        account_id: string | null;
        name: string | null;
        account_status: number | null;
        currency: string | null;
        timezone_name: string | null;
        business_id: string | null;
        business_name: string | null;
        raw_json: unknown;
        selected: boolean;
        last_seen_at: string | null;
        updated_at: string;
      },
      'owner_email' | 'ad_account_id',
      never,
      []
    >;
    meta_ads_connections: Table<
      {
        id: string;
        owner_email: string;
        meta_user_id: string | null;
        meta_user_name: string | null;
        access_token_secret_id: string | null;
        token_type: string | null;
        /**
         * A single string, where api_keys.scopes is an array, and includes means something else on
         * each. 'ads_read'.includes('read') is true because it looks for a part, while
         * ['ads_read'].includes('read') is false. Split the string before testing for a scope.
         */
        scopes: string | null;
        expires_at: string | null;
        default_ad_account_id: string | null;
        default_ad_account_name: string | null;
        last_verified_at: string | null;
        last_error: string | null;
        sync_status: string | null;
        updated_at: string;
      },
      'owner_email',
      never,
      []
    >;
    meta_ads_oauth_states: Table<
      {
        state: string;
        owner_email: string;
        redirect_uri: string | null;
        return_to: string | null;
        scopes: string | null;
        metadata: unknown;
        expires_at: string | null;
      },
      'state' | 'owner_email',
      never,
      []
    >;
    /**
     * All four columns are required and there are no others, so a row states just that a day is
     * lacking for an app in a given source. Removing the row is how that is taken back. The table
     * name in source_table is a plain string and does not follow a rename.
     */
    missing_days: Table<
      {
        user_id: string;
        source_table: string;
        app_id: string;
        metric_date: string;
      },
      'user_id' | 'source_table' | 'app_id' | 'metric_date',
      never,
      []
    >;
    /**
     * Belongs to a user_id and carries its type, its input and its result, unlike
     * cofounder_reports, which goes by owner_email. Both input_params and result_json are unknown,
     * and report_type is what tells a reader which shape to expect.
     */
    reports: Table<
      {
        id: string;
        user_id: string;
        user_app_id: string | null;
        report_type: string;
        title: string | null;
        input_params: unknown;
        result_json: unknown;
        created_at: string;
      },
      'user_id' | 'report_type',
      never,
      []
    >;
    /**
     * Values are stored tall: one row for a chart and a day, with the chart named in chart_name,
     * so a new chart needs no new column. Filter by chart_name before summing, or amounts and
     * counts from different charts are added together.
     */
    revenuecat_chart_daily_metrics: Table<
      {
        id: string;
        owner_email: string;
        project_id: string | null;
        chart_name: string;
        metric_date: string;
        value: number | null;
      },
      'owner_email' | 'chart_name' | 'metric_date',
      never,
      []
    >;
    revenuecat_credentials: Table<
      {
        id: string;
        owner_email: string;
        auth_type: string | null;
        project_id: string | null;
        project_name: string | null;
        secret_key_secret_id: string | null;
        /**
         * Nullable beside secret_key_secret_id, and auth_type is nullable too, so the type does
         * not guarantee that either credential is present. Check the one that is needed. The
         * access token and the refresh token expire separately, in oauth_token_expires_at and
         * oauth_refresh_expires_at.
         */
        refresh_token_secret_id: string | null;
        oauth_scopes: string | null;
        oauth_token_expires_at: string | null;
        oauth_refresh_expires_at: string | null;
        additional_projects: unknown;
        last_verified_at: string | null;
        last_error: string | null;
        rc_sync_status: string | null;
        rc_sync_error: string | null;
        rc_last_synced_at: string | null;
        rc_last_synced_date: string | null;
        updated_at: string;
      },
      'owner_email',
      never,
      []
    >;
    revenuecat_oauth_states: Table<
      {
        state: string;
        owner_email: string;
        redirect_uri: string | null;
        return_to: string | null;
        expires_at: string | null;
      },
      'state' | 'owner_email',
      never,
      []
    >;
    revenuecat_overview_snapshots: Table<
      {
        id: string;
        owner_email: string;
        project_id: string | null;
        metric_id: string;
        name: string | null;
        description: string | null;
        unit: string | null;
        period: string | null;
        value: number | null;
      },
      'owner_email' | 'metric_id',
      never,
      []
    >;
    /**
     * A day's revenue may be divided over several segment_id values, so one day can have several
     * rows. Add them within one project and one currency, and do not take the first row for the
     * day's total.
     */
    revenuecat_revenue_daily: Table<
      {
        owner_email: string;
        metric_date: string;
        segment_id: string;
        segment_name: string | null;
        revenue: number | null;
        currency: string | null;
        project_id: string | null;
      },
      'owner_email' | 'metric_date' | 'segment_id',
      never,
      []
    >;
    revenuecat_transactions: Table<
      {
        id: string;
        owner_email: string;
        kind: string | null;
        type: string | null;
        store: string | null;
        product_id: string | null;
        product_name: string | null;
        country: string | null;
        revenue: number | null;
        currency: string | null;
        purchased_date: string | null;
      },
      'owner_email',
      never,
      []
    >;
    seo_backlinks: Table<
      {
        id: string;
        project_id: string;
        owner_email: string;
        status: string;
        created_at: string;
      },
      'project_id' | 'owner_email',
      never,
      []
    >;
    /**
     * No owner or project is stored, so a row is shared by whoever looks up that keyword, country
     * and language. A change here is seen by all of them. Use refreshed_at to judge age, and
     * expect null figures for a keyword that has been looked up without a result.
     */
    seo_keyword_metrics: Table<
      {
        keyword: string;
        country: string;
        language_code: string;
        search_volume: number | null;
        cpc: number | null;
        competition: number | null;
        difficulty: number | null;
        search_intent: string | null;
        monthly_searches: unknown;
        provider: string | null;
        refreshed_at: string;
      },
      'keyword' | 'country' | 'language_code',
      never,
      []
    >;
    /**
     * The arrays tags and latest_top_domains are non-null, so they can be looped over without a
     * check, in contrast to many array columns in this type. An insert may leave them out all the
     * same. The keyword is identified with country, language and device, so one word can have
     * several rows.
     */
    seo_keywords: Table<
      {
        id: string;
        project_id: string;
        owner_email: string;
        keyword: string;
        country: string;
        language_code: string;
        device: string;
        source: string;
        tags: string[];
        is_active: boolean;
        latest_website_position: number | null;
        latest_app_store_position: number | null;
        /**
         * Before storing a new check, the latest position has to be moved here; writing the latest
         * first would lose it. Going from 12 to 8 is a gain of 4, previous minus latest. If either
         * is null there is no difference to take, and the best position changes only when the new
         * number is lower.
         */
        previous_website_position: number | null;
        previous_app_store_position: number | null;
        best_website_position: number | null;
        best_app_store_position: number | null;
        ai_overview_present: boolean;
        ai_overview_cites_project: boolean;
        latest_top_domains: string[];
        last_checked_at: string | null;
        created_at: string;
        updated_at: string;
      },
      'project_id' | 'owner_email' | 'keyword' | 'country' | 'language_code' | 'device',
      never,
      []
    >;
    seo_link_opportunities: Table<
      {
        id: string;
        project_id: string;
        owner_email: string;
        created_at: string;
      },
      'project_id' | 'owner_email',
      never,
      []
    >;
    seo_outreach_threads: Table<
      {
        id: string;
        project_id: string;
        owner_email: string;
        status: string;
        replied_at: string | null;
        won_at: string | null;
        created_at: string;
      },
      'project_id' | 'owner_email',
      never,
      []
    >;
    seo_projects: Table<
      {
        id: string;
        owner_email: string;
        user_app_id: string | null;
        app_id: string | null;
        platform: string;
        name: string;
        website_url: string | null;
        app_store_url: string | null;
        website_domain: string | null;
        country: string;
        language_code: string;
        device: string;
        product_description: string | null;
        target_audience: string | null;
        outreach_persona: string | null;
        scan_interval_hours: number;
        enabled: boolean;
        data_pool_enabled: boolean;
        outreach_enabled: boolean;
        outreach_autopilot: boolean;
        /**
         * Given in cents, whereas seo_usage_ledger records cost_micros. A budget of 200 cents
         * equals 2,000,000 micros. The ledger's project_id is nullable, so spending without a
         * project is not found by a sum over this project's id.
         */
        daily_provider_budget_cents: number;
        last_scanned_at: string | null;
        last_manual_scan_at: string | null;
        last_link_discovery_at: string | null;
        last_backlink_verify_at: string | null;
        created_at: string;
        updated_at: string;
      },
      'owner_email' | 'name',
      never,
      []
    >;
    seo_provider_credentials: Table<
      {
        id: string;
      },
      never,
      never,
      []
    >;
    /**
     * Each check is a row of its own with its time, while seo_keywords keeps just the latest,
     * previous and best numbers. A chart over time therefore has to read this table. The position
     * may be null although the check took place, so keep such rows as points without a value.
     */
    seo_rank_checks: Table<
      {
        id: string;
        keyword_id: string;
        project_id: string;
        owner_email: string;
        checked_at: string;
        website_position: number | null;
        app_store_position: number | null;
        website_result_url: string | null;
        app_store_result_url: string | null;
        ai_overview_present: boolean;
        ai_overview_cites_project: boolean;
        ai_overview_cited_domains: string[];
        top_results: unknown;
        total_results: number | null;
        provider: string | null;
        snapshot_id: string | null;
        check_source: string;
      },
      'keyword_id' | 'project_id' | 'owner_email',
      never,
      []
    >;
    seo_serp_snapshots: Table<
      {
        id: string;
        /**
         * Required along with the parts it may be built from: keyword, country, language, device,
         * day and provider. The type does not check that the key agrees with them, so build it in
         * one place. If the day were left out of it, a result from yesterday could answer for
         * today.
         */
        cache_key: string;
        keyword: string;
        country: string;
        language_code: string;
        device: string;
        fetched_on: string;
        provider: string;
        payload: unknown;
        item_count: number;
        total_results: number | null;
        hit_count: number;
        created_at: string;
      },
      'cache_key' | 'keyword' | 'country' | 'language_code' | 'device' | 'fetched_on' | 'provider' | 'payload',
      never,
      []
    >;
    /**
     * Both units and cost_micros are non-null but may be omitted on insert, so a usage entry
     * without its cost compiles. Summing by provider and step shows where the spending goes;
     * entries with a null project_id have to be included for the owner's total.
     */
    seo_usage_ledger: Table<
      {
        id: string;
        project_id: string | null;
        owner_email: string;
        provider: string;
        step: string;
        units: number;
        cost_micros: number;
        created_at: string;
      },
      'owner_email' | 'provider' | 'step',
      never,
      []
    >;
    social_media_accounts: Table<
      {
        id: string;
        owner_email: string;
        platform: string;
        platform_user_id: string | null;
        display_name: string | null;
        is_active: boolean;
        last_error: string | null;
        created_at: string;
        updated_at: string;
        credentials_secret_id: string | null;
      },
      'owner_email' | 'platform',
      never,
      []
    >;
    social_media_assets: Table<
      {
        id: string;
        owner_email: string;
        folder_id: string | null;
        name: string | null;
        storage_key: string | null;
        public_url: string | null;
        mime_type: string | null;
        size_bytes: number | null;
        created_at: string;
      },
      'owner_email',
      never,
      []
    >;
    social_media_folders: Table<
      {
        id: string;
        owner_email: string;
        /**
         * Null for a folder without a parent. As each folder names just its parent, a full path is
         * found by walking upwards; stop at null and remember the ids already seen, since the type
         * does not rule out a folder that ends up inside itself.
         */
        parent_id: string | null;
        name: string;
        created_at: string;
        updated_at: string;
      },
      'owner_email' | 'name',
      never,
      []
    >;
    social_media_oauth_states: Table<
      {
        id: string;
      },
      never,
      never,
      []
    >;
    /**
     * One post can go to several platforms, each with its own row, status, error and url. A
     * failure on one is recorded here without touching the others. The relationship entry leads
     * from post_id to social_media_posts.id, so the post has to exist first.
     */
    social_media_platform_posts: Table<
      {
        id: string;
        post_id: string;
        account_id: string | null;
        platform: string;
        status: string;
        platform_post_url: string | null;
        published_at: string | null;
        error: string | null;
      },
      'post_id' | 'platform',
      never,
      [{ foreignKeyName: 'social_media_platform_posts_post_id_fkey'; columns: ['post_id']; isOneToOne: false; referencedRelation: 'social_media_posts'; referencedColumns: ['id'] }]
    >;
    social_media_posts: Table<
      {
        id: string;
        owner_email: string;
        content: string | null;
        status: string;
        /**
         * Nullable, as is the timezone beside it. A time without an offset means different moments
         * in different zones, 09:00 in Paris being 08:00 in London, so make sure the string
         * carries its offset or apply the zone before comparing it with now.
         */
        scheduled_for: string | null;
        timezone: string | null;
        media_ids: string[] | null;
        extra_data: unknown;
        created_at: string;
        updated_at: string;
      },
      'owner_email',
      never,
      []
    >;
    superwall_credentials: Table<
      {
        id: string;
        owner_email: string;
        organization_id: string | null;
        organization_name: string | null;
        secret_key_secret_id: string | null;
        last_verified_at: string | null;
        last_error: string | null;
      },
      'owner_email',
      never,
      []
    >;
    tiktok_ads_advertisers: Table<
      {
        owner_email: string;
        advertiser_id: string;
        name: string | null;
        currency: string | null;
        timezone: string | null;
        status: string | null;
        company: string | null;
        role: string | null;
        raw_json: unknown;
        last_seen_at: string | null;
        updated_at: string;
      },
      'owner_email' | 'advertiser_id',
      never,
      []
    >;
    /**
     * Two expiry times are kept, one for the access token and one for the refresh token. When
     * expires_at has passed but refresh_expires_at has not, a new access token can still be asked
     * for; once both have passed the owner has to connect again. Null in either needs its own
     * rule.
     */
    tiktok_ads_connections: Table<
      {
        id: string;
        owner_email: string;
        tiktok_core_user_id: string | null;
        tiktok_user_name: string | null;
        access_token_secret_id: string | null;
        refresh_token_secret_id: string | null;
        scopes: string | null;
        expires_at: string | null;
        refresh_expires_at: string | null;
        default_advertiser_id: string | null;
        default_advertiser_name: string | null;
        last_verified_at: string | null;
        last_error: string | null;
        sync_status: string | null;
        updated_at: string;
      },
      'owner_email',
      never,
      []
    >;
    tiktok_ads_oauth_states: Table<
      {
        state: string;
        owner_email: string;
        redirect_uri: string | null;
        return_to: string | null;
        expires_at: string | null;
      },
      'state' | 'owner_email',
      never,
      []
    >;
    /**
     * Persona and status are required for a clip, while a persona may be inserted without a
     * status. The still and the video each have a job id and an asset id, all nullable, so a clip
     * with a job and no asset is one whose output has not been recorded.
     */
    ugc_clips: Table<
      {
        id: string;
        owner_email: string;
        persona_id: string;
        status: string;
        title: string | null;
        script: string | null;
        scene: string | null;
        caption: string | null;
        pipeline: string | null;
        video_model_id: string | null;
        duration_sec: number | null;
        aspect_ratio: string | null;
        still_job_id: string | null;
        video_job_id: string | null;
        still_asset_id: string | null;
        video_asset_id: string | null;
        episode: number | null;
        scheduled_for: string | null;
        social_post_id: string | null;
        source: string | null;
        error: string | null;
        metadata: unknown;
        created_at: string;
        updated_at: string;
      },
      'owner_email' | 'persona_id' | 'status',
      never,
      []
    >;
    /**
     * Only the owner and a name are required, so a persona can be saved in outline. Columns such
     * as style and identity are unknown and the lists may be null; code that builds on a persona
     * has to supply fallbacks for both kinds.
     */
    ugc_personas: Table<
      {
        id: string;
        owner_email: string;
        app_id: string | null;
        name: string;
        status: string;
        bio: string | null;
        story: string | null;
        personality: string | null;
        appearance: string | null;
        voice: string | null;
        voice_id: string | null;
        style: unknown;
        identity: unknown;
        signature_details: string[] | null;
        imperfections: string[] | null;
        never_change: string[] | null;
        camera_habits: unknown;
        voice_profile: unknown;
        lane: string | null;
        formats: string[] | null;
        content_pillars: string[] | null;
        platforms: string[] | null;
        reference_asset_ids: string[] | null;
        folder_id: string | null;
        created_at: string;
        updated_at: string;
      },
      'owner_email' | 'name',
      never,
      []
    >;
    user_alert_deliveries: Table<
      {
        id: string;
        user_id: string;
        status: string;
        payload: unknown;
        sent_at: string | null;
      },
      'user_id' | 'status',
      never,
      []
    >;
    /**
     * Three tables point here by relationship: competitor_timeline_events,
     * competitor_track_snapshots and competitor_track_state. Their user_app_competitor_id is this
     * id, not competitor_app_id, which is a number. Two users who follow the same app have two
     * rows and so two separate histories.
     */
    user_app_competitors: Table<
      {
        id: string;
        user_id: string;
        user_app_id: string;
        competitor_app_id: number;
        competitor_store_app_id: string | null;
        competitor_platform: string | null;
        competitor_name: string | null;
        competitor_icon_url: string | null;
        competitor_developer: string | null;
        notes: string | null;
        created_at: string;
      },
      'user_id' | 'user_app_id' | 'competitor_app_id',
      never,
      []
    >;
    user_apps: Table<
      {
        id: string;
        user_id: string;
        /**
         * A nullable number, with the store's own id next to it as the string store_app_id. Tables
         * that type app_id as a string cannot be matched to this column without conversion; choose
         * the right one of the two and handle null, since user_id is all an insert needs.
         */
        app_id: number | null;
        store_app_id: string | null;
        product_group_id: string | null;
        platform: string | null;
        app_name: string | null;
        app_icon_url: string | null;
        developer_name: string | null;
        bundle_id: string | null;
        subtitle: string | null;
        description: string | null;
        category: string | null;
        languages: string[] | null;
        is_live: boolean | null;
        cofounder_enabled: boolean | null;
        cofounder_individual_email: boolean | null;
        cofounder_individual_telegram: boolean | null;
        revenuecat_app_ids: string[] | null;
        superwall_app_ids: string[] | null;
        created_at: string | null;
      },
      'user_id',
      never,
      []
    >;
    /**
     * No boolean is stored: a row means the feature is on for the user, and turning it off means
     * deleting the row. Code that looks for a feature should therefore test whether a row was
     * found and not expect a value in it.
     */
    user_beta_features: Table<
      {
        user_id: string;
        feature_key: string;
      },
      'user_id' | 'feature_key',
      never,
      []
    >;
    user_keyword_discovery_jobs: Table<
      {
        id: string;
      },
      never,
      never,
      []
    >;
    /**
     * Each switch is nullable and an insert needs just the owner, so a fresh row says nothing
     * about any of them. Read them with a null check and a default, because a truthiness test
     * would turn an unset switch into a refusal.
     */
    user_notification_prefs: Table<
      {
        owner_email: string;
        push_sale: boolean | null;
        push_new_subscription: boolean | null;
        push_refund: boolean | null;
        push_churn: boolean | null;
        push_cofounder_actions: boolean | null;
        push_cofounder_alerts: boolean | null;
        push_briefing: boolean | null;
        push_reviews: boolean | null;
      },
      'owner_email',
      never,
      []
    >;
    /**
     * The relationship leads from user_app_id to user_apps.id, but the column may be null, so a
     * keyword read together with its app can come back without one. Country and is_active are
     * nullable as well; a filter for is_active true leaves out rows where it was not set.
     */
    user_tracked_keywords: Table<
      {
        id: string;
        user_id: string;
        user_app_id: string | null;
        keyword: string;
        country: string | null;
        is_active: boolean | null;
        created_at: string;
      },
      'user_id' | 'keyword',
      never,
      [{ foreignKeyName: 'user_tracked_keywords_user_app_id_fkey'; columns: ['user_app_id']; isOneToOne: false; referencedRelation: 'user_apps'; referencedColumns: ['id'] }]
    >;
    /**
     * The id is assigned by the database alone and is numeric, which gives entries a key even when
     * several share a created_at. The actor may be null, so a display needs a text for an entry
     * without one, and target is unknown until narrowed.
     */
    workspace_audit_log: Table<
      {
        id: number;
        workspace_id: string;
        action: string;
        actor_email: string | null;
        target: unknown;
        created_at: string;
      },
      'workspace_id' | 'action',
      'id',
      []
    >;
    /**
     * An invitation goes by email and has no user id, while workspace_members requires user_id.
     * Accepting one therefore means finding the user for the address, adding the member with the
     * role and scope, and then removing the invitation, in that order so that a failure does not
     * lose it.
     */
    workspace_invites: Table<
      {
        id: string;
        workspace_id: string;
        email: string;
        role: string;
        app_scope: string[] | null;
        expires_at: string | null;
        created_at: string;
      },
      'workspace_id' | 'email' | 'role',
      never,
      []
    >;
    workspace_members: Table<
      {
        workspace_id: string;
        user_id: string;
        role: string;
        status: string | null;
        /**
         * Null and an empty array are different values, and the type leaves open what each grants.
         * Handle both explicitly: a test on the length alone fails on null, and one on truthiness
         * treats an empty array as present.
         */
        app_scope: string[] | null;
        created_at: string;
      },
      'workspace_id' | 'user_id' | 'role',
      never,
      [{ foreignKeyName: 'workspace_members_workspace_id_fkey'; columns: ['workspace_id']; isOneToOne: false; referencedRelation: 'workspaces'; referencedColumns: ['id'] }]
    >;
    /**
     * The owner is stored twice, as owner_user_id and owner_email, and both are required. The type
     * does not keep them in step, so a change of owner or of address has to update both in one
     * write.
     */
    workspaces: Table<
      {
        id: string;
        name: string;
        owner_user_id: string;
        owner_email: string;
        created_at: string;
      },
      'name' | 'owner_user_id' | 'owner_email',
      never,
      []
    >;
  };
  // Among the tables, so that all are asked alike.
  Views: {};
  /**
   * Arguments are matched by name, so their order here does not matter. One marked with a question
   * mark may be left out, and in SQL a default applies to an omitted argument and not to an
   * explicit null. A result typed as an array is empty when no rows are found, while a return type
   * of null carries no result to read.
   */
  Functions: {
    any_word_of: {
      Args: { content: string | null };
      Returns: string | null;
    };
    /**
     * Sums come back with a currency on each row, so add rows together only within one currency.
     * Both dates must be given, though null is accepted by the type; p_app_id may be omitted
     * altogether.
     */
    apple_ads_campaign_sums: {
      Args: { p_owner_email: string | null; p_from: string | null; p_to: string | null; p_app_id?: string | null };
      Returns: { campaign_id: string | null; campaign_name: string | null; app_adam_id: string | null; app_name: string | null; status: string | null; currency: string | null; impressions: number | null; taps: number | null; installs: number | null; spend: number | null }[];
    };
    /**
     * The total is a column of each row, so it has to be read from the first row, and an empty
     * result carries none. Here p_to may be omitted, unlike in the campaign sums, and p_sort is a
     * plain string, so a misspelt order is not caught by the compiler.
     */
    apple_ads_keyword_sums: {
      Args: { p_owner_email: string | null; p_from: string | null; p_campaign_ids: string[] | null; p_sort: string | null; p_limit: number | null; p_to?: string | null };
      Returns: { campaign_id: string | null; campaign_name: string | null; ad_group_id: string | null; keyword_id: string | null; keyword_text: string | null; match_type: string | null; status: string | null; currency: string | null; impressions: number | null; taps: number | null; installs: number | null; spend: number | null; total: number | null }[];
    };
    /**
     * One boolean, p_is_wasteful, chooses between kinds of terms, so the same call serves both
     * lists. The function apple_ads_wasteful_terms returns fewer columns and has an optional
     * limit, but no currency, so its spend cannot be labelled from the result alone.
     */
    apple_ads_search_term_sums: {
      Args: { p_owner_email: string | null; p_from: string | null; p_campaign_ids: string[] | null; p_is_wasteful: boolean | null; p_limit: number | null; p_to?: string | null };
      Returns: { campaign_id: string | null; campaign_name: string | null; search_term: string | null; country_or_region: string | null; keyword_text: string | null; match_type: string | null; currency: string | null; impressions: number | null; taps: number | null; installs: number | null; spend: number | null; total: number | null }[];
    };
    apple_ads_wasteful_terms: {
      Args: { p_owner_email: string | null; p_campaign_ids: string[] | null; p_from: string | null; p_limit?: number | null };
      Returns: { campaign_name: string | null; search_term: string | null; country_or_region: string | null; spend: number | null; taps: number | null }[];
    };
    asc_country_summary: {
      Args: { p_user_id: string | null; p_app_apple_id: string | null; p_from: string | null; p_to: string | null };
      Returns: { country: string | null; downloads: number | null; revenue: number | null }[];
    };
    /**
     * Rows travel in one unknown payload, as in the other bulk_upsert functions, so the compiler
     * checks none of the column names inside it. Build the payload from typed rows to get that
     * check back. The number returned may be null; use a fallback before adding up several
     * batches.
     */
    bulk_upsert_asc_country_metrics: {
      Args: { payload: unknown };
      Returns: number | null;
    };
    bulk_upsert_asc_daily_metrics: {
      Args: { payload: unknown };
      Returns: number | null;
    };
    bulk_upsert_google_play_country_metrics: {
      Args: { payload: unknown };
      Returns: number | null;
    };
    bulk_upsert_google_play_daily_metrics: {
      Args: { payload: unknown };
      Returns: number | null;
    };
    bulk_upsert_google_play_store_performance_breakdowns: {
      Args: { payload: unknown };
      Returns: number | null;
    };
    bulk_upsert_google_play_store_performance_daily: {
      Args: { payload: unknown };
      Returns: number | null;
    };
    bulk_upsert_google_play_vitals_daily: {
      Args: { payload: unknown };
      Returns: number | null;
    };
    cofounder_action_queue_stats: {
      Args: { p_owner_email: string | null; p_app_id?: string | null };
      Returns: { status: string | null; total: number | null; with_error: number | null }[];
    };
    common_words: {
      Args: { content: string | null; others: string[] | null };
      Returns: number[] | null;
    };
    /**
     * Returned cluster_id and keyword lists are nullable, as are the averages. Averages of
     * clusters cannot be averaged again without their keywords_ranked: 2 keywords at rank 10 and 8
     * at rank 20 make 18, not 15.
     */
    compute_app_keyword_clusters: {
      Args: { p_app_id: string | null; p_country: string | null; p_device: string | null };
      Returns: { cluster_id: string | null; cluster_label: string | null; keywords_ranked: number | null; avg_rank: number | null; weighted_visibility: number | null; top_keywords: string[] | null }[];
    };
    /**
     * Both ends of the comparison come in one row: with latest_result_count 120 and the previous
     * one 100, demand in results rose by 20, or 20 percent. The previous columns may be null when
     * there is nothing earlier, and the result may be an empty array, so check both before
     * subtracting.
     */
    compute_keyword_demand_trend: {
      Args: { p_keyword: string | null; p_country: string | null; p_device: string | null; p_days?: number | null };
      Returns: { latest_date: string | null; latest_result_count: number | null; latest_top_app_reviews: number | null; previous_date: string | null; previous_result_count: number | null; previous_top_app_reviews: number | null }[];
    };
    /**
     * Each row sets the caller's own rank beside the best one among the competitors passed in. A
     * null your_rank has no number to subtract, so show it as unranked instead of computing a
     * distance from zero.
     */
    compute_keyword_gap: {
      Args: { p_app_id: string | null; p_competitor_ids: string[] | null; p_country: string | null; p_device: string | null; p_limit?: number | null };
      Returns: { keyword: string | null; best_competitor: string | null; best_competitor_rank: number | null; your_rank: number | null; volume_score: number | null; difficulty: number | null; opportunity_score: number | null }[];
    };
    /**
     * Takes a value and a name and returns a string or null. Reading, updating and deleting ask
     * for p_secret_id, so that id is what has to be kept; the credential tables have columns
     * ending in _secret_id for it. Check for null before storing it, or the row would point
     * nowhere.
     */
    create_asc_secret: {
      Args: { secret_value: string | null; secret_name: string | null };
      Returns: string | null;
    };
    delete_asc_secret: {
      Args: { p_secret_id: string | null };
      Returns: null;
    };
    /**
     * Works from the name instead of the id, which helps when a secret was made but its id was not
     * stored. It returns nothing, so the caller cannot tell from the result whether a secret with
     * that name existed.
     */
    delete_asc_secret_by_name: {
      Args: { p_name: string | null };
      Returns: null;
    };
    /**
     * Returns whole rows of the documents table by reusing its Row type, so a new column there
     * appears here without a second edit. Unlike match_cofounder_documents it takes text and
     * returns no similarity, and deleted_at is present on each row for the caller to look at.
     */
    find_cofounder_documents: {
      Args: { owner: string | null; wanted: string | null };
      Returns: DatabaseSchema['Tables']['cofounder_documents']['Row'][];
    };
    find_knowledge_sources: {
      Args: { owner: string | null; wanted: string | null };
      Returns: DatabaseSchema['Tables']['cofounder_knowledge_sources']['Row'][];
    };
    find_memory_episodes: {
      Args: { owner: string | null; wanted: string | null };
      Returns: DatabaseSchema['Tables']['cofounder_memory_episodes']['Row'][];
    };
    find_memory_facts: {
      Args: { owner: string | null; wanted: string | null };
      Returns: DatabaseSchema['Tables']['cofounder_memory_facts']['Row'][];
    };
    get_user_id_by_email: {
      Args: { p_email: string | null };
      Returns: string | null;
    };
    increment_agent_template_use_count: {
      Args: { p_template_id: string | null };
      Returns: null;
    };
    /**
     * Takes a number, not a list, and returns a boolean or null. A loop that goes on while the
     * result is truthy stops on null as well as on false; test for null separately if it should be
     * treated as a failure.
     */
    index_memories: {
      Args: { memories: number | null };
      Returns: boolean | null;
    };
    /**
     * Hands over the replaced ids and the new content in one call, so both changes can take place
     * together; split into a delete and an insert, a failure between the two would leave the owner
     * with neither. The content is unknown, so its shape is not checked at compile time.
     */
    install_cofounder_agent: {
      Args: { p_owner_email: string | null; p_replaced: string[] | null; p_install: unknown };
      Returns: null;
    };
    /**
     * Returns null in spite of its name, so no list can be read from it; it is given a provider
     * and a boolean. To see the integrations afterwards, query cofounder_integrations.
     */
    list_cofounder_integration: {
      Args: { p_owner_email: string | null; p_provider: string | null; p_is_enabled: boolean | null };
      Returns: null;
    };
    /**
     * The query embedding is passed as a string, the same type the embedding columns have, so an
     * array of numbers has to be turned into text first. The floor and the count may be omitted.
     * Even id is nullable in the result, unlike in the table's Row, so check it before using it as
     * a key.
     */
    match_cofounder_documents: {
      Args: { query_embedding: string | null; owner: string | null; target_app?: string | null; match_count?: number | null; similarity_floor?: number | null };
      Returns: { id: string | null; app_id: string | null; path: string | null; kind: string | null; department: string | null; title: string | null; content: string | null; similarity: number | null }[];
    };
    match_memory_episodes: {
      Args: { query_embedding: string | null; owner: string | null; target_app?: string | null; match_count?: number | null; similarity_floor?: number | null };
      Returns: { id: string | null; app_id: string | null; summary: string | null; observed_outcome: string | null; metric_before: unknown; metric_after: unknown; outcome_observed_at: string | null; similarity: number | null }[];
    };
    /**
     * Returns similarity beside confidence and importance, three separate numbers. The first
     * depends on the question asked and the others belong to the fact, so a ranking that mixes
     * them has to choose weights and a value for null.
     */
    match_memory_facts: {
      Args: { query_embedding: string | null; owner: string | null; target_app?: string | null; match_count?: number | null; similarity_floor?: number | null };
      Returns: { id: string | null; app_id: string | null; key: string | null; value: string | null; source: string | null; status: string | null; kind: string | null; confidence: number | null; importance: number | null; similarity: number | null }[];
    };
    read_asc_secret: {
      Args: { p_secret_id: string | null };
      Returns: string | null;
    };
    /**
     * Takes no user argument although the table requires a user_id, so the caller cannot choose
     * one through this call. The result is one row or null, not an array, and has to be checked
     * before its fields are read.
     */
    record_app_explorer_history: {
      Args: { p_app_id: string | null; p_platform: string | null; p_title: string | null; p_developer?: string | null; p_icon_url?: string | null; p_country?: string | null };
      Returns: DatabaseSchema['Tables']['app_explorer_history']['Row'] | null;
    };
    /**
     * Campaigns, keywords and search terms for one owner and one day go in together, which avoids
     * a state where one list is new and the others old. Pass all three each time, since they are
     * required, and fetch all of them before calling so that a failed download does not replace
     * good rows.
     */
    replace_apple_ads_day: {
      Args: { p_owner_email: string | null; p_day: string | null; p_campaigns: unknown; p_keywords: unknown; p_search_terms: unknown };
      Returns: null;
    };
    /**
     * Needs the value and the name along with the id, since none of the three is optional. The id
     * stays the same for the caller, so the credential row that holds it does not have to change
     * when a key is replaced.
     */
    update_asc_secret: {
      Args: { p_secret_id: string | null; secret_value: string | null; secret_name: string | null };
      Returns: null;
    };
    /**
     * Returns null where the bulk functions return a number, so success is known just by the
     * absence of an error. The payload is unknown; include the object's generation, which the
     * table type does not insist on.
     */
    upsert_google_play_report_import: {
      Args: { payload: unknown };
      Returns: null;
    };
    words_of: {
      Args: { content: string | null };
      Returns: string | null;
    };
  };
};
