-- The words of a text, the English ones without their endings. East Asian scripts count by the character.
create or replace function words_of(content text) returns tsvector language sql immutable parallel safe as $$
  select to_tsvector(
    'pg_catalog.english',
    regexp_replace(regexp_replace(content, '([\u0e00-\u0eff\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af])', ' \1 ', 'g'), '[\W_]+', ' ', 'g')
  )
$$;

-- Finds texts with any of the words, also within longer ones: "price" in "pricelist", "Preis" in "Preiserhöhung".
create or replace function any_word_of(content text) returns tsquery language sql immutable parallel safe as $$
  select string_agg(lexeme || case when length(lexeme) > 3 then ':*' else '' end, ' | ')::tsquery
  from unnest(tsvector_to_array(words_of(content))) as lexeme
$$;

-- For each of some texts which share of the words, its own and the given text's, are in both: 0 to 1.
create or replace function common_words(content text, others text[]) returns float[] language sql immutable as $$
  select array_agg(
    (
      select coalesce(count(*) filter (where times = 2)::float / nullif(count(*), 0), 0)
      from (
        select count(*) as times
        from unnest(tsvector_to_array(words_of(content)) || tsvector_to_array(words_of(other))) as word
        group by word
      ) as counted
    )
    order by place
  )
  from unnest(others) with ordinality as given (other, place)
$$;
