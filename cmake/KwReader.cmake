# What ./run needs: the reader with all it loads at run time, and no tests.
add_custom_target(reader)
foreach(part QuorelReader KWOFDFrame KWPDFFrame KWImageFrame oes softseal manual)
    if(TARGET ${part})
        add_dependencies(reader ${part})
    endif()
endforeach()
